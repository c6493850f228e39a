#pragma once

#include "common/time/calendar.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/recording/format/stored_values.h"
#include "engine/project/recording/reading/recorded_data_reader.h"

#include <cmath>
#include <optional>
#include <set>
#include <vector>

class CProject;

/// The work of one gap import on the data files. The caller keeps the save thread off the project. GUI thread.
class GapFiller {
public:
    /// `deviceSlot` names the scan device of the project that the gap data come from.
    GapFiller(CProject& project, int deviceSlot, CProject& gapData, bool overwrite);

    /// False when the gap data cannot be read.
    bool Open();
    /// Puts empty scans into pauses of more than three intervals, as far as there are gap data. False when that fails.
    bool OpenUpPauses();
    /// False when a file could not be read or written, or the project is closing.
    bool Fill();

    /// The times of the scans that got a value, as they were recorded.
    const std::vector<TimeValue>& Filled() const { return m_filled; }
    /// The numbers of the filled channels that have an alarm level.
    std::vector<int> AlarmChannels() const { return {m_alarmChannels.begin(), m_alarmChannels.end()}; }

private:
    struct Link {
        int number = 0;
        bool hasAlarms = false;
        StoredChannel target;
        StoredChannel source;
        int sourcePosition = 0;
    };

    struct Reading {
        TimeValue time = 0;
        std::vector<ComputedValue> values; ///< by channel position
    };

    std::optional<QStringList> FilesAroundRange() const;
    bool FillFile(const QString& path, BlockSpan span);
    bool FollowClock(TimeValue time);
    std::optional<std::int64_t> FindSecondPass(TimeRange repeated);
    bool IsGap(const BlockFormat& format, BlockBytes block) const;
    void ReadUpTo(TimeValue time);
    const Reading* NearestReading(TimeValue time);
    bool FillBlock(const BlockFormat& format, WritableBlock block, const Reading* reading);
    bool MayFillSkipped();

    CProject& m_project;
    CProject& m_gapData;
    const bool m_overwrite;
    const double m_readingInterval;
    TimeRange m_range;        ///< of the scans that are looked at
    TimeRange m_ends;         ///< the same from the first reading to the last, which a repeated hour may exceed
    TimeValue m_lastTime = 0; ///< of the scan that was looked at last
    std::optional<std::int64_t> m_secondPass; ///< where it begins in the readings, once the scans have reached it
    TimeValue m_filledUntil = -HUGE_VAL;      ///< in this pass
    std::vector<Link> m_links;
    RecordedDataReader m_readings;
    std::optional<Reading> m_before; ///< the readings around the scan that was filled last
    std::optional<Reading> m_after;
    PercentProgress m_progress;
    std::optional<bool> m_fillSkipped;
    std::vector<TimeValue> m_filled;
    std::set<int> m_alarmChannels;
};
