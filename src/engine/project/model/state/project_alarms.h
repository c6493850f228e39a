#pragma once

#include "common/flags.h"
#include "common/numbers/bit_buffer.h"
#include "common/time/time_value.h"
#include "engine/devices/commands/device_update_info.h"
#include "engine/project/model/channels/alarm_level.h"

#include <QString>

#include <atomic>
#include <cstdint>
#include <map>
#include <mutex>
#include <tuple>
#include <vector>

/// One occurrence of an alarm that users are to see and acknowledge.
struct ChannelAlarmInfo {
    int alarmId = 0;   ///< unique in the program
    int channelId = 0; ///< the channel's unique id
    int channelNumber = 0;
    int level = 0;
    TimeValue cameTime = 0;
    TimeValue wentTime = 0; ///< follows the scans while the alarm is active
    AckState state = AckState::None;
    bool active = false;
    float limit = 0; ///< when it came
    float extremeValue = ValueNotSet;
    bool gapFilled = false; ///< found in filled gap data
};

/// An occurrence that waits for the SQL logging.
struct SQLAlarmInfo {
    QString key;
    int channelNumber = 0;
    int level = 0;
    TimeValue startTime = 0;
    TimeValue endTime = 0;
    QString limitText;
    QString valueText;
    float value = 0;       ///< that `valueText` shows
    TimeValue ackTime = 0; ///< 0 while not acknowledged
    QString userName;
    QString userId;
    QString comment;
};

/// A time in which some alarm of the project was on.
struct AlarmRangeInfo {
    TimeValue start = 0;
    TimeValue end = 0;
};

struct ChangedAlarmLevel {
    int channelNumber = 0;
    int level = 0;

    bool operator==(const ChangedAlarmLevel&) const = default;
};

enum class AlarmSummary : std::uint32_t {
    ActiveUnacknowledged = 0x1,
    ActiveAcknowledged = 0x2,
    GoneUnacknowledged = 0x4,
    GoneAcknowledged = 0x8,
};

/// The text that a project's e-mail actions have collected since the last alarm pass.
struct CollectedEmails {
    mutable std::mutex lock;
    std::map<int, QString> texts; ///< by action number
};

/// An output of a channel, with its place in the program's analog-output list.
struct ChannelOutputLink {
    static constexpr int AlarmState = -1;

    int channelNumber = 0;
    int slot = 0; ///< in `ChannelSettings::outputs`, or `AlarmState`
    int outputIndex = 0;
};

/// The alarm state of a project. The measurement thread's, where nothing else is said.
struct ProjectAlarms {
    std::vector<ChannelAlarmInfo> current;        ///< under `ChannelAlarmLock`
    std::vector<AlarmRangeInfo> ranges;           ///< of this measurement; under `ChannelAlarmLock`
    std::vector<SQLAlarmInfo> sqlRecords;         ///< under `SqlAlarmLock`
    std::vector<ChangedAlarmLevel> changedLevels; ///< under `AlarmChangeLock`
    /// Where in `sqlRecords` the record of a channel number, level and start time lies; under `SqlAlarmLock`.
    std::map<std::tuple<int, int, TimeValue>, std::size_t> sqlPositions;
    /// The channel numbers under which open alarms came, by unique id, level and start time, once the channels were
    /// rearranged; under `ChannelAlarmLock`.
    std::map<std::tuple<int, int, TimeValue>, int> loggedNumbers;

    AtomicFlags<AlarmSummary> summary; ///< of the last pass
    bool presentNow = false;
    bool presentBefore = false; ///< one pass earlier
    bool handledThisPass = false;
    int alarmChannelCount = 0; ///< channels in alarm that count for saving on alarms
    /// Bit n is clear when no channel's level n is active; under `ChannelAlarmLock`.
    std::uint16_t levelsInAlarm = AllLevelBits;
    std::optional<unsigned> switchedOnCount; ///< that of `AlarmSwitch` when the pass last looked at all levels
    CollectedEmails emails;
    std::vector<std::uint16_t> deviceAlarmWords; ///< per channel position four 4-bit `DeviceAlarmCode`s, lowest first

    std::atomic<bool> shownOnline{true}; ///< the online alarm window lists this project
    int lastSeenAlarmId = 0;             ///< by the main tick

    mutable std::recursive_mutex outputLock; ///< held for a pass over the digital outputs
    bool hasOutputActions = false;
    BitBuffer wantedOutputs; ///< indexed like the program's digital-output list
    /// It ran when the program last ended, and has not gone on yet.
    std::atomic<bool> mayHaveLeftOutputsOn{false};

    static constexpr int NotLinked = -1;
    std::vector<ChannelOutputLink> outputLinks;
    int linkedOutputCount = NotLinked; ///< the length of the analog-output list when they were made

    std::vector<DeviceUpdateInfo> deviceUpdates; ///< GUI thread
};
