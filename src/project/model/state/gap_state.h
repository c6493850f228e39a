#pragma once

#include "common/time/time_value.h"

#include <QString>

#include <vector>

/// A range that gap filling gave data to; its alarms are yet to be evaluated.
struct GapFilledAlarmInfo {
    TimeValue firstTime = 0;
    TimeValue lastTime = 0;
    std::vector<int> channelNumbers;
};

/// A project with a device's own recording that waits to be imported.
struct GapProjectInfo {
    TimeValue announceTime = 0;
    QString path;
};

/// Both lists are under `GapListLock`.
struct GapState {
    std::vector<GapFilledAlarmInfo> filledGaps;
    std::vector<GapProjectInfo> announced;
    TimeValue lastImportTime = 0;
};
