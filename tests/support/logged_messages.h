#pragma once

#include "engine/acquisition/messages/message_log.h"

/// The kinds of the messages in the program's log, oldest first.
inline std::vector<MessageKind> LoggedMessageKinds()
{
    std::vector<MessageKind> kinds;
    for (const DAMessage& message : TheMessageLog().Messages())
        kinds.push_back(message.kind);
    return kinds;
}
