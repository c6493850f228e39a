#pragma once

#include "engine/project/queues/command_queue.h"

#include <optional>

/// Does on the GUI thread what another thread has posted. A command whose project has closed does nothing.
CommandOutcome RunQueuedCommand(MainFrameCommandInfo& command);

// The families of commands. Each gives nothing for a code that is not its own.
std::optional<CommandOutcome> RunProjectCommand(MainFrameCommandInfo& command);
std::optional<CommandOutcome> RunBatchCommand(MainFrameCommandInfo& command);

/// Answers the remote client that asked for the command, if it is still connected.
void ReplyToClient(const MainFrameCommandInfo& command, ZClientMessage reply, int result, const QString& message = {});
