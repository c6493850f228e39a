#pragma once

// What a measuring project does by the clock: printouts, reports, exports, its "Scheduler" script and the logging.

#include "engine/settings/schedule_info.h"

#include <functional>
#include <map>

class CProject;
struct BaseConfigInfo;

/// For every main tick; works once in a second of the clock. GUI thread.
void RunScheduledJobs(CProject& project);

/// Has one of those ticks call `queue`, which queues printouts of what was recorded from `start` on: at the latest when
/// the measurement ends, but not while its beginning is on a drive that is away. Any thread.
void QueueOnceInReach(CProject& project, TimeValue start, const std::function<void(CProject&)>& queue);
/// What can be printed now is not left to the next tick. False when there is nothing. GUI thread.
bool QueueWaitingPrintouts(CProject& project);

/// Lets all schedules count from `time`; 0 stands for the start of the measurement. With `setFileStart` it also
/// becomes the start of the current automatic file. Any thread.
void ResetSchedules(CProject& project, TimeValue time = 0, bool setFileStart = false);

using ScheduleCopies = std::map<QString, ScheduleInfo>;
/// Of all schedules that are in use.
ScheduleCopies CopySchedules(CProject& project);
/// After a change of the configuration: those that it has left as they were go on, and the others count from now. GUI
/// thread.
void ContinueSchedules(CProject& project, const ScheduleCopies& before);

/// These two ask the service to take the project up, if it has an active connection of that kind and this is neither a
/// test nor a reference run. GUI thread, while the measurement thread is not at the project.
void InitCloudUpload(CProject& project);
void InitSqlLogging(CProject& project);
/// Has the measuring projects use the connections as they are now. GUI thread.
void FollowChangedConnections(const BaseConfigInfo& before);
