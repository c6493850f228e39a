#pragma once

#include "engine/project/alarms/alarm_files.h"

#include <map>
#include <utility>

/// Collects lines for the month in which their alarm came, where readers look for them.
class MonthlyLines {
public:
    explicit MonthlyLines(CProject& project) : m_project(project) {}

    void Add(const Channel& channel, int level, const AlarmLineRequest& request)
    {
        AlarmLines line;
        const TimeValue start = FormatChannelValueLine(line, m_project, channel, level, request);
        const TimeFields date = SplitTimeValue(start);
        Month& month = m_months[{date.year, date.month}];
        month.time = start;
        month.lines.project += line.project;
        month.lines.global += line.global;
    }

    void Save()
    {
        for (const auto& [date, month] : std::exchange(m_months, {}))
            SaveAlarms(m_project, month.lines, month.time);
    }

private:
    struct Month {
        TimeValue time = 0;
        AlarmLines lines;
    };

    CProject& m_project;
    std::map<std::pair<int, int>, Month> m_months;
};
