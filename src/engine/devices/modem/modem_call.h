#pragma once

// Data calls through modems that take AT commands. Each caller uses its own calls, on any thread.

#include "platform/io/serial_line.h"

#include <QString>

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <thread>
#include <vector>

/// A line on which a data call can be placed.
struct TAPILineInfo {
    QString name;
    int addresses = 1;
    int deviceId = 0; ///< The modem's position among the configured ones.
};

enum class CallState {
    DialTone,
    Dialing,
    Proceeding,
    Connected,
    Busy,
    Disconnected, ///< Nobody answered, or the other side hung up.
    Failed,       ///< The modem did not answer, refused a command or found no dial tone.
};

/// Runs on the call's own thread, and must not hang up.
using CallStateCallback = std::function<void(CallState)>;

/// One call, from dialling to hanging up. Its line is closed with it.
class ModemCall {
public:
    ModemCall(std::shared_ptr<platform::SerialLine> line, QByteArray dialable, CallStateCallback callback);
    ~ModemCall();

    /// Null unless connected.
    std::shared_ptr<platform::SerialLine> DataLine() const { return m_connected ? m_line : nullptr; }
    /// Tells the modem to end the call.
    void Drop();

private:
    void Run(const std::stop_token& stop);
    CallState Dial(const std::stop_token& stop);
    std::optional<QByteArray> AwaitResult(std::chrono::milliseconds limit, const std::stop_token& stop = {});
    bool Send(QByteArrayView command);
    void Report(CallState state) const;

    std::shared_ptr<platform::SerialLine> m_line;
    QByteArray m_dialable;
    CallStateCallback m_callback;
    std::atomic<bool> m_connected = false;
    std::jthread m_thread;
};

/// The configured modems (`platform::ModemComNumbers`) that are present. Nothing when none is configured, or the
/// configuration is wrong.
std::optional<std::vector<TAPILineInfo>> TapiInitialize(bool showErrors);
/// Starts a call, whose progress goes to the callback. The number is in dialable or in canonical form,
/// "+49 (30) 123456". Null when the line cannot be opened or the number cannot be dialled.
std::unique_ptr<ModemCall> TapiMakeCall(int deviceId, const QString& number, CallStateCallback callback);
/// The connected call's line, to be handed to an `XCom` with `OpenFlag::KeepLineSettings`; else null.
std::shared_ptr<platform::SerialLine> TapiGetCommHandle(const ModemCall& call);
/// Closes the line, after dropping the call if asked to.
void TapiHangUp(bool drop, std::unique_ptr<ModemCall> call);
