#pragma once

#include "engine/project/queues/command_queue.h"

#include <functional>
#include <map>

using WindowCommandHandler = std::function<void(const MainFrameCommandInfo&)>;

/// Who serves the queued commands that only concern a window, such as MF_CMD_UPDATE_DEVICE_VIEW. The window's feature
/// enters its handler; a command without one is dropped. GUI thread only.
inline std::map<MainFrameCommand, WindowCommandHandler>& WindowCommandHandlers()
{
    static std::map<MainFrameCommand, WindowCommandHandler> handlers;
    return handlers;
}
