#pragma once

#include "common/flags.h"
#include "common/time/time_value.h"
#include "engine/devices/commands/device_command.h"
#include "engine/devices/table/scan_record.h"
#include "engine/project/model/project_flags.h"

#include <QString>

#include <atomic>
#include <cstdint>
#include <map>
#include <vector>

enum class TriggerState : std::int32_t {
    None = 0,
    WaitingForStart = 1,
    WaitingForStop = 2,
    Fired = 3
};

/// The scheduler's times and counts. The measurement thread owns them while the project runs.
struct ScanSchedule {
    TimeValue lastScanTime = 0; ///< the due tests add the interval to it
    TimeValue nextScanTime = 0; ///< of the scan in progress
    bool nextScanTimeSet = false;
    TimeValue baseTime = 0;      ///< `nextScanTime` of the last assembled scan; "Before scan" counts from it
    int catchUpCount = 0;        ///< scan periods that the scan in progress covers
    int periodsToNewest = 0;     ///< from the record that is being made; above 0 for a missed scan
    bool wasLate = false;        ///< the scan before covered several periods, too
    double alignmentStep = 0;    ///< seconds; 0 for none
    int intervalClass = 0;       ///< 0 to 16: the grid of clock-aligned scans
    bool deviceTimed = false;    ///< the only scan device delivers synchronised records
    TimeValue deviceTimedAt = 0; ///< clock of the last such scan
    bool synchronised = false;   ///< starts in step with the running projects of `synchronisationGroup`
    int synchronisationGroup = 0;
    int triggerDeviceIndex = -1; ///< resolved from `TriggerDevice`
    double cycleTime = 0;        ///< seconds from the scheduled time to the end of the last scan

    /// Whether the record that is being made, or the one before, is of a scan that nobody had time for.
    bool IsMissed() const { return periodsToNewest > 0; }
    bool FollowsMissed() const { return periodsToNewest + 1 < catchUpCount; }
};

/// One of the two digital inputs of `ExternalStartStop`.
struct ExternalInputState {
    int index = -1;            ///< in the program's digital-input list
    TimeValue activeSince = 0; ///< 0 while inactive
};

/// What a reference run was started with.
struct ReferenceRun {
    QString comment;
    std::vector<int> channels; ///< 0-based positions; empty for all
};

struct ScriptRunState {
    static constexpr int RunWithFirstScan = 1000000;

    int scansSinceEachScan = RunWithFirstScan;
    bool beforeScanFired = false;     ///< cleared after every scan
    std::atomic<bool> running{false}; ///< an "Each scan" or "Before scan" script is queued or runs
    bool overflowReported = false;
    bool errorReported = false;      ///< further errors of those two events stay silent
    std::atomic<double> nextLook{0}; ///< for a script that the start has left out
};

/// How a device has answered a scan.
struct DeviceAnswer {
    DeviceStatus status = DEV_STATUS_PENDING;
    DeviceScans scans;
};

/// A project's part in a measurement. Never stored, and neither copied nor taken over.
struct ProjectRunState {
    AtomicFlags<RunState> state;
    AtomicFlags<RunKind> kind;
    AtomicFlags<TestAction> testActions;
    AtomicFlags<ProjectState> condition{{ProjectState::NoRecordedData, ProjectState::NeverSaved}};
    AtomicFlags<ProjectJob> jobs;
    AtomicFlags<ServiceJob> serviceJobs;
    AtomicFlags<ScanRequest> requests;

    std::atomic<int> scanCount{0};       ///< since the measurement started
    std::atomic<int> fileScanCount{0};   ///< since the current data file began
    std::atomic<TimeValue> scanTime{0};  ///< of the newest scan record
    std::atomic<TimeValue> startTime{0}; ///< of the measurement; 0 while none runs
    double startTimeUtc = 0;             ///< zone-free, for the stop after a duration; 0 until set
    TimeValue pendingStartTime = 0;      ///< the start time to use instead of the clock; 0 for none
    TimeValue scheduledStart = 0;        ///< what the schedules were reset to
    ScanSchedule schedule;
    std::map<int, DeviceAnswer> answers; ///< by device index; see `ScanDeviceEntry::dataReceived`

    std::atomic<TriggerState> triggerState{TriggerState::None};
    bool triggeredStart = false;   ///< formula variable DS
    bool keepAfterTrigger = false; ///< go on recording in `TriggerState::Fired`
    bool noOnlineRecovery = false; ///< write no ".rvy" file
    ExternalInputState startInput;
    ExternalInputState stopInput;
    ReferenceRun reference;
    bool usesChannelOutputs = false; ///< some channel names an analog output

    ScriptRunState scripts;
    TimeValue lastScheduledSecond = 0; ///< handled by the per-second jobs
    TimeValue lastCloudTime = 0;       ///< of the last request to the cloud upload
    TimeValue lastSqlTime = 0;         ///< of the last request to the SQL logging
    TimeValue loggedScanTime = 0;      ///< of the newest scan in `cloudMean` and `sqlMean`
    bool cloudActive = false;          ///< the channels' `cloudMean` is fed
    bool sqlActive = false;            ///< the channels' `sqlMean` is fed
};
