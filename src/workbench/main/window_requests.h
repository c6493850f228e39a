#pragma once

// What the main window's commands put into `WindowRequest::parameters`. A factory that finds none opens its window
// with the defaults. Trends get a `GraphWindowOptions`.

#include "common/time/calendar.h"
#include "engine/devices/table/device_id.h"
#include "engine/project/model/project_kinds.h"
#include "engine/project/windows/stat_view_settings.h"

#include <QString>

#include <optional>

/// The kind of the trend that compares automatic files. The factory of `WindowKind::Graph` makes it.
inline constexpr WindowKind ComparisonWindowKind{13};

/// For `WindowKind::Numeric`.
struct NumericRequest {
    bool referenceFile = false; ///< shows the reference measurements
    std::optional<TimeRange> range = {};
    std::optional<TimeValue> time = {}; ///< where in the range to begin
};

/// For `WindowKind::AlarmHistory`.
struct AlarmHistoryRequest {
    TimeValue time = 0; ///< where to begin
};

/// For `WindowKind::Statistics`.
struct StatisticsRequest {
    std::optional<TimeRange> range = {}; ///< without one the user is asked
    QString dataFile = {};               ///< empty for the project's data file
    bool readProjectFiles = false;       ///< all automatic files instead
    StatViewSettings settings = {};
};

/// For `WindowKind::Thermal`.
struct ThermalRequest {
    int device = 0;
};

/// For `WindowKind::ThermalReplay`: the camera that has recorded the images.
struct RecordedImagesRequest {
    DeviceId camera;
};
