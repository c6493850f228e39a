#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <mutex>
#include <vector>

/// One entry of a project's event log (the ".log" file).
struct EventLogInfo {
    TimeValue time = 0;
    QString text;
    QString userName;
    QString userId;

    bool operator==(const EventLogInfo&) const = default;
};

/// The event log, and what the project knows of its channels' events.
struct EventState {
    mutable std::recursive_mutex lock; ///< of `log` and its file
    std::vector<EventLogInfo> log;     ///< in time order

    mutable std::mutex exportTextLock; ///< the measurement thread takes it, so it is never held while a file is written
    QString pendingExportText;         ///< goes into the next export line

    int channelEventCount = 0;
    TimeValue eventEditStart = 0;       ///< when the user began to edit the channel events; 0 while nobody does
    TimeValue channelEventFileTime = 0; ///< of the ".pce" file when it was last read or written
};
