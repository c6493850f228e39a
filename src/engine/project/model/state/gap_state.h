#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <vector>

/// Data that gap filling has added; their alarms are yet to be evaluated.
struct GapFilledAlarmInfo {
    /// Of the scans that got data, in ascending order. Those between them were measured.
    std::vector<TimeValue> times;
    std::vector<int> channelNumbers;
};

/// A project with a device's own recording that waits to be imported.
struct GapProjectInfo {
    TimeValue announceTime = 0;
    QString path;
};

/// Recorded data that were changed after a service may have passed them on; it is to go over them again.
struct RecalculationRange {
    TimeValue start = 0; ///< 0 for none
    TimeValue end = 0;
    TimeValue requestTime = 0;
};

/// The lists and ranges are under `GapListLock`.
struct GapState {
    std::vector<GapFilledAlarmInfo> filledGaps;
    std::vector<GapProjectInfo> announced;
    TimeValue lastImportTime = 0;
    RecalculationRange cloudRange;
    RecalculationRange sqlRange;
};
