#pragma once

#include "engine/project/alarms/alarm_colors.h"
#include "engine/project/math/formula_evaluator.h"
#include "engine/project/model/settings/user_curve.h"

#include <cmath>
#include <memory>
#include <span>

/// Tells which alarm level colours a recorded value. With plain limits that costs a few comparisons. One thread at a
/// time; others make copies.
class RecordedAlarms {
public:
    /// For the channels at these positions. With `history`, the alarm log decides instead of the limits.
    RecordedAlarms(CProject& project, std::span<const int> positions, const AlarmIntervals* history);

    /// Whether the channel at this index of `positions` can be in alarm at all.
    bool CanAlarm(int index) const { return m_shared->watches[index].possible; }
    /// Other channels that limits refer to, by position. The reader must deliver them too.
    const std::vector<int>& Referenced() const { return m_shared->referenced; }
    /// `BeginScan` needs the start of the section.
    bool FollowsCurves() const { return !m_shared->curves.empty(); }
    /// Some values count by their difference to the scan before.
    bool ComparesScans() const { return m_shared->comparesScans; }

    /// Before the values of each scan: with those of all channels by position, and as they are stored.
    void BeginScan(TimeValue time, TimeValue sectionStart, std::span<const ComputedValue> values,
                   std::span<const ComputedValue> stored);
    /// Goes on after the scan at which the other has stopped.
    void GoOnAfter(const RecordedAlarms& other) { m_latest = other.m_latest; }

    /// Of a valid value; -1 for none.
    int LevelOf(int index, const ComputedValue& value)
    {
        const Watch& watch = m_shared->watches[index];
        return watch.bands.empty() ? LookUp(index, value.AsSlot())
                                   : LevelIn(watch.bands, static_cast<float>(value.value));
    }
    /// Of any value; nothing for one that is in no alarm. GUI thread.
    std::optional<Color> ColorOf(int index, const ComputedValue& value);

private:
    /// The values from one on, up to the next band.
    struct Band {
        float from = 0;
        int level = -1;
    };
    /// A level that is on.
    struct Limit {
        int level = 0;
        AlarmType type = ALARM_TYPE_H;
        AlarmSource source;
    };
    struct Watch {
        int position = 0;
        bool possible = false;
        std::vector<Band> bands;   ///< rising, when nothing but the value decides
        std::vector<Limit> limits; ///< else these, the most important first
        int levelWithoutValue = -1;
    };
    /// Never changed once made.
    struct Shared {
        std::vector<Watch> watches;
        std::vector<int> referenced;
        std::vector<int> curves; ///< the user curves that limits follow
        std::vector<UserCurveInfo> userCurves;
        bool comparesScans = false;
    };

    static int LevelIn(std::span<const Band> bands, float value)
    {
        std::size_t band = bands.size() - 1;
        while (band > 0 && !(value >= bands[band].from))
            --band;
        return bands[band].level;
    }

    Watch WatchLimits(Shared& shared, Channel& channel) const;
    void FindBands(Watch& watch, Channel& channel) const;
    AlarmValue LimitOf(const AlarmSource& source) const;
    int LookUp(int index, ScanChannelInfo value);

    CProject* m_project;
    const AlarmIntervals* m_history;
    std::shared_ptr<const Shared> m_shared;
    // Of the scan.
    TimeValue m_time = 0;
    std::span<const ComputedValue> m_values;
    std::span<const ComputedValue> m_stored;
    std::vector<AlarmValue> m_curveValues; ///< by `Shared::curves`
    // By watch.
    std::vector<ScanChannelInfo> m_latest; ///< when scans are compared
    std::vector<ScanChannelInfo> m_previous;
    std::vector<LoggedLevel> m_logged; ///< with a history
};
