#pragma once

#include "engine/hooks/remote_messages.h"

/// What starts or stops a plant is done while the client waits for it, or not at all: its user has been told that it
/// failed, and nobody expects it any more once the line returns or the server has time. The client says before each of
/// them, in a keep-alive message, how many seconds it is going to wait.
inline bool IsDoneOnlyWhileAwaited(int code)
{
    switch (static_cast<ZServMessage>(code)) {
    case ZSERV_MSG_START_PROJECT:
    case ZSERV_MSG_STOP_PROJECT:
    case ZSERV_MSG_START_BATCH:
    case ZSERV_MSG_STOP_BATCH:
    case ZSERV_MSG_DA_START_PROJECT:
    case ZSERV_MSG_PAUSE_PROJECT:
    case ZSERV_MSG_START_PROJECT_LIST:
        return true;
    default:
        return false;
    }
}
