#pragma once

#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/math/formula_evaluator.h"

#include <cmath>
#include <span>

class RecordedDataReader;

/// Tells which alarm level colours a recorded value. With plain limits that costs a few comparisons.
class RecordedAlarms {
public:
    /// For the channels at these positions. With `history`, the alarm log decides instead of the limits.
    RecordedAlarms(CProject& project, std::span<const int> positions, AlarmIntervals* history);

    /// Whether the channel at this index of `positions` can be in alarm at all.
    bool CanAlarm(int index) const { return m_watches[index].possible; }
    /// Limits refer to other channels, so the reader must deliver all.
    bool NeedsAllChannels() const { return m_needsValues; }
    /// Nothing but the value decides. Then any thread may call `LevelOfValue`, without `BeginScan`.
    bool DependOnValueOnly() const { return !m_needsValues && !m_history; }
    int LevelOfValue(int index, const ComputedValue& value) const
    {
        return LevelIn(m_watches[index].bands, static_cast<float>(value.value));
    }

    /// Before the values of each scan.
    void BeginScan(RecordedDataReader& reader);
    /// -1 for none.
    int LevelOf(int index, const ComputedValue& value)
    {
        const Watch& watch = m_watches[index];
        return watch.bands.empty() ? LookUp(watch, value).level : LevelIn(watch.bands, static_cast<float>(value.value));
    }
    /// Nothing for a value that is in no alarm.
    std::optional<Color> ColorOf(int index, const ComputedValue& value);

private:
    /// The values from one on, up to the next band.
    struct Band {
        float from = 0;
        int level = -1;
    };
    struct Watch {
        int position = 0;
        bool possible = false;
        std::vector<Band> bands; ///< rising; empty when more than the value decides
        // With bands.
        std::array<Color, StandardLevelCount> colors{};
        int levelWithoutValue = -1;
    };

    static int LevelIn(std::span<const Band> bands, float value)
    {
        std::size_t band = bands.size() - 1;
        while (band > 0 && !(value >= bands[band].from))
            --band;
        return bands[band].level;
    }

    Watch WatchLimits(const Channel& channel);
    void FindBands(Watch& watch);
    int LevelByBands(const Watch& watch, ScanChannelInfo value) const;
    ChannelAlarmColor LookUp(const Watch& watch, const ComputedValue& value);

    CProject& m_project;
    AlarmIntervals* m_history;
    std::vector<Watch> m_watches;
    ChannelList m_channels; ///< copies, which hold the values of the scan; only where limits need these
    bool m_needsValues = false;
    bool m_followsCurves = false;
    RecordedContext m_context;
};
