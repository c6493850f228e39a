#pragma once

#include "engine/hooks/remote_messages.h"

#include <optional>

// The messages that scripts cause between instances of the program.

inline constexpr ZServMessage AlarmSettingMessage{114};
inline constexpr ZServMessage ServerScriptMessage{118};
inline constexpr ZServMessage ScriptAnswerMessage{152};
/// Of a service's desktop. `value` is the blocking, and the text the output's name.
inline constexpr ZServMessage OutputModeMessage{162};
/// The same. `value` is the device, and `extra` and the text are for its driver.
inline constexpr ZServMessage ConfigureDeviceMessage{163};
inline constexpr ZClientMessage ClientScriptMessage{32};

/// A server asks a client to run a script, and awaits its answer: `Connected<RemoteScripts>()`. GUI thread.
class RemoteScripts {
public:
    virtual ~RemoteScripts() = default;

    /// On the server: takes the first message of that kind that a client has left, about whichever project.
    virtual std::optional<RemotePayload> ZServTakeMessage(ZServMessage) { return std::nullopt; }
    /// On the client: the server that has asked last. Taking it forgets it.
    virtual int TakeScriptRequestConnection() { return NoConnection; }
};
