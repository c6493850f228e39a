#pragma once

#include <mutex>

// The locks that all projects share. Where two are held, `ChannelAlarmLock` is taken first, also before the engine's
// online-alarm lock.

/// The lists of current alarms and the acknowledgement states of the channels.
std::recursive_mutex& ChannelAlarmLock();
/// The lists of SQL alarm records.
std::recursive_mutex& SqlAlarmLock();
/// The changed alarm levels that wait to be sent to remote clients.
std::recursive_mutex& AlarmChangeLock();
/// The data points of the resource analyses.
std::recursive_mutex& RADataPointsLock();
/// `RecordedData` and the reading of recorded scans.
std::recursive_mutex& DataFileLock();
/// The lists of automatic files.
std::recursive_mutex& AutoFileListLock();
/// The lists of filled gaps and of announced gap-data projects.
std::recursive_mutex& GapListLock();
