#pragma once

#include "engine/hooks/remote_messages.h"

#include <optional>

/// Keeps the windows alive until a server's answer of that kind about that project has come. Nothing after two
/// minutes in which the server gave no sign of work. GUI thread only.
std::optional<RemotePayload> WaitForServerReply(const QUuid& projectGuid, ZClientMessage reply);
