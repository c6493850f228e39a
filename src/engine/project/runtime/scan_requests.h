#pragma once

#include "common/system/measurement_rest.h"
#include "engine/project/model/project.h"

/// For the requests that the next pass of the measurement takes. Any thread.
inline void RequestAtOnce(CProject& project, ScanRequest request)
{
    project.run.requests.Set(request);
    WakeMeasurement();
}
