#pragma once

// The colour that a value gets from its most important alarm level. GUI thread; live colours any thread.

#include "engine/project/model/channels/alarm_values.h"

#include <array>
#include <optional>
#include <vector>

class CProject;

struct StartEndTimeInfo {
    TimeValue start = 0;
    TimeValue end = 0; ///< 0 while the alarm is on
};

struct LevelIntervals {
    static constexpr int Exhausted = -1;

    std::vector<StartEndTimeInfo> intervals;
    int cursor = Exhausted; ///< moves forward only
};

/// The recorded alarms of a time range. Belongs to the view that built it.
struct AlarmIntervals {
    TimeValue firstTime = 0;
    TimeValue endTime = 0;
    std::vector<std::array<LevelIntervals, AlarmLevelCount>> channels; ///< by position
};

AlarmIntervals BuildAlarmIntervals(const CProject& project, TimeValue from, TimeValue to);
/// Takes the cursors back to the start.
void MarkEmptyAlarmIntervals(AlarmIntervals& holder);

/// The shade that was prepared for the level, or else its configured colour.
Color LevelColor(const Channel& channel, int level);
/// Gives a level its shade that is off today, but was in alarm when a value was recorded.
void EnsureLevelColor(CProject& project, Channel& channel, int level);

/// The level that the recorded alarms give a channel. It stays the same until another time.
struct LoggedLevel {
    int level = -1; ///< -1 for none
    TimeValue from = 0;
    TimeValue until = 0; ///< excluded
    std::array<int, AlarmLevelCount> cursors{};

    bool Holds(TimeValue time) const { return time >= from && time < until; }
};
/// Goes on from the time that was looked up last, which is quick at rising times. Any thread.
void FindLoggedLevel(const Channel& channel, const AlarmIntervals& intervals, TimeValue time, LoggedLevel& found);

/// Whether a recorded value is beyond the limit of a level that is on. Some types compare it with the one before.
bool ViolatesRecordedLimit(AlarmType type, ScanChannelInfo value, ScanChannelInfo previous, const AlarmValue& limit);

struct ChannelAlarmColor {
    Color color = 0;
    int level = -1; ///< that gave the colour; -1 for none

    bool operator==(const ChannelAlarmColor&) const = default;
};

struct LiveColorQuery {
    Color defaultColor = 0;
    int level = -1; ///< -1 looks at all
    std::optional<Color> goneUnacknowledged = {};
    std::optional<Color> activeAcknowledged = {};
};

/// By the channel's present alarm state.
ChannelAlarmColor GetChannelAlarmColor(const Channel& channel, const LiveColorQuery& query);

struct RecordedColorQuery {
    ScanChannelInfo value = {};
    Color defaultColor = 0;
    int level = -1;
    RecordedContext recorded = {};
    /// Colours by these, at ascending times, instead of by the limits. Give them while the program setting is
    /// `AlarmColorMode::FromAlarmLog`, which a view asks once for all its values.
    AlarmIntervals* intervals = nullptr;
};

/// For a recorded value. `channel` may be a reader's copy.
ChannelAlarmColor GetChannelAlarmColor(CProject& project, Channel& channel, const RecordedColorQuery& query);
