#pragma once

#include "common/system/measurement_rest.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"

/// For the requests that the next pass of the measurement takes. Any thread.
inline void RequestAtOnce(CProject& project, ScanRequest request)
{
    project.run.requests.Set(request);
    WakeMeasurement();
}

/// Ends a measurement as soon as its scan is complete. Any thread.
inline void RequestStop(CProject& project)
{
    // Without polls, as in a pause or before the start input, it may take no requests.
    if (project.batch.linked || project.run.state.Has(RunState::Polling))
        RequestAtOnce(project, ScanRequest::Stop);
    else
        PostCommand({.code = MF_CMD_REMOTE_STOP, .projectGuid = project.settings.guid},
                    PostMode::UnlessQueuedForProject);
}
