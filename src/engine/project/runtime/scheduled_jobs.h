#pragma once

// What a measuring project does by the clock: printouts, reports, exports, its "Scheduler" script and the logging.

#include "common/time/time_value.h"

class CProject;

/// For every main tick; works once in a second of the clock. GUI thread.
void RunScheduledJobs(CProject& project);

/// Lets all schedules count from `time`; 0 stands for the start of the measurement. With `setFileStart` it also
/// becomes the start of the current automatic file. Any thread.
void ResetSchedules(CProject& project, TimeValue time = 0, bool setFileStart = false);

/// These two ask the service to take the project up, if it has an active connection of that kind and this is neither a
/// test nor a reference run. GUI thread, while the measurement thread is not at the project.
void InitCloudUpload(CProject& project);
void InitSqlLogging(CProject& project);
