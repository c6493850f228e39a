#pragma once

#include <mutex>

// The locks that all projects share. A thread that holds a lock waits only for one further down in this list:
//
//     MeasurementPause, ProjectLock    they wait for the measurement thread, which takes most of the others
//     DataFileLock
//     TheSaveManager()                 the save thread holds it, and so only tries DataFileLock
//     project.history.lock             of one project at a time
//     project.events.lock
//     ChannelAlarmLock
//     project.alarms.outputLock
//     SqlAlarmLock, AlarmChangeLock, RADataPointsLock, GapListLock, AutoFileListLock, in this order
//     project.remote.lock, project.variables.lock, project.math.lock, in this order
//     FormulaLock
//     DataAppendLock
//
// Reading recorded scans takes `DataFileLock`. The locks inside the logs, queues, lists and settings come last.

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
