#pragma once

#include "common/time/time_value.h"
#include "engine/devices/table/device_id.h"

#include <QString>

#include <cstdint>
#include <vector>

// When a project scans, starts and stops.

/// The letter is what the project file stores.
enum class IntervalUnit : char {
    Seconds = 'S',
    Minutes = 'M',
    Hours = 'H'
};

/// Change it with `SetScanInterval`, which keeps the three in step.
struct ScanInterval {
    double value = 10;                         ///< "TimeDiff:", in `unit`
    IntervalUnit unit = IntervalUnit::Seconds; ///< "Unit:"
    double seconds = 10;
};

/// One line of "AutoTime:".
struct AutoTime {
    bool enabled = false;
    TimeValue time = 0;

    bool operator==(const AutoTime&) const = default;
};

/// "#~AutoStopDuration:"
struct AutoStopDuration {
    bool enabled = false;
    int hours = 0;
    int minutes = 10;

    double Seconds() const { return hours * 3600.0 + minutes * 60.0; }
    bool operator==(const AutoStopDuration&) const = default;
};

/// "#~AutoStopScans:"
struct AutoStopScans {
    bool enabled = false;
    int count = 100;

    bool IsReached(int scans) const { return enabled && scans >= count; }
    bool operator==(const AutoStopScans&) const = default;
};

/// "#~AutoExternStartStop:": start and stop by digital inputs.
struct ExternalStartStop {
    bool startEnabled = false;
    bool stopEnabled = false;
    QString startInput; ///< names in the program's digital-input list
    QString stopInput;

    bool operator==(const ExternalStartStop&) const = default;
};

/// "TIMESYNC:": scans fall on round clock times.
struct TimeSync {
    bool enabled = false;
    int hourOffset = 0;
    int minuteOffset = 0;

    bool operator==(const TimeSync&) const = default;
};

/// "TRIGGER:": the project scans when this device has new data, not by its interval.
struct TriggerDevice {
    DeviceType type{};
    int specifier = 0;

    bool IsSet() const { return type != DeviceType{}; }
};

enum class TriggerComparison : std::int32_t {
    AtOrAbove,
    AtOrBelow
};
enum class TriggerKind : std::int32_t {
    Start,
    Stop
};

/// Starts or stops the recording when a channel reaches a value. An entry of "HNTRIGGER:", in its order.
struct TriggerInfo {
    TriggerComparison comparison = TriggerComparison::AtOrAbove;
    int channelNumber = 1;
    float threshold = 0;
    TriggerKind kind = TriggerKind::Start;
    bool fired = false; ///< kept in the online recovery file, not in the project file

    bool operator==(const TriggerInfo&) const = default;
};

/// One record of the zero-measurement file.
struct ZMInfo {
    TimeValue time = 0;
    QString name; ///< only the name is in the project file
};

/// "#~ZeroMeasurement:": the reference run.
struct ZeroMeasurementSettings {
    int scanInterval = 5; ///< seconds
    int scanCount = 3;    ///< scans averaged
    int selected = -1;    ///< index into `records`; -1 for none
    std::vector<ZMInfo> records;
};
