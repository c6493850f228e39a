#pragma once

#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/math/formula_evaluator.h"

#include <cmath>
#include <span>

class RecordedDataReader;

/// Tells which alarm level colours a recorded value. A value that is well within plain limits costs two comparisons.
class RecordedAlarms {
public:
    /// For the channels at these positions. With `history`, the alarm log decides instead of the limits.
    RecordedAlarms(CProject& project, std::span<const int> positions, AlarmIntervals* history);

    /// Whether the channel at this index of `positions` can be in alarm at all.
    bool CanAlarm(int index) const { return m_watches[index].possible; }
    /// Limits refer to other channels, so the reader must deliver all.
    bool NeedsAllChannels() const { return m_needsValues; }

    /// Before the values of each scan.
    void BeginScan(const RecordedDataReader& reader);
    /// -1 for none.
    int LevelOf(int index, const ComputedValue& value)
    {
        const Watch& watch = m_watches[index];
        return value.value > watch.quietAbove && value.value < watch.quietBelow ? -1 : LookUp(watch, value).level;
    }
    /// Nothing for a value that is in no alarm.
    std::optional<Color> ColorOf(int index, const ComputedValue& value);

private:
    struct Watch {
        int position = 0;
        bool possible = false;
        double quietAbove = -HUGE_VAL;
        double quietBelow = HUGE_VAL;
    };

    Watch WatchLimits(const Channel& channel);
    ChannelAlarmColor LookUp(const Watch& watch, const ComputedValue& value);

    CProject& m_project;
    AlarmIntervals* m_history;
    std::vector<Watch> m_watches;
    ChannelList m_channels; ///< copies, which hold the values of the scan
    bool m_needsValues = false;
    RecordedContext m_context;
};
