#pragma once

// The record of one statistic, and how its rows and columns are chosen. GUI thread.

#include "common/time/calendar.h"
#include "engine/project/model/settings/automation_settings.h"
#include "engine/project/model/state/statistic_results.h"

#include <array>
#include <vector>

struct Channel;

/// A minimum starts from it. Its negative starts a maximum, and stands for an MKT that cannot be computed.
inline constexpr double NoStatisticValue = 3.4028234663852886e37;

/// As a decimal option: each channel's own decimals. Any other option n stands for n - 1 decimals.
inline constexpr int ChannelFormatDecimals = 0;

enum class StatisticColumn {
    Number,
    Tag,
    Comment,
    Minimum,
    Mean,
    Maximum,
    StandardDeviation,
    MeanKineticTemperature,
    Unit
};
inline constexpr int StatisticColumnCount = 9;

/// These two show a time beside the value.
constexpr bool IsExtreme(StatisticColumn column)
{
    return column == StatisticColumn::Minimum || column == StatisticColumn::Maximum;
}

struct ChannelStatistic {
    std::int64_t count = 0; ///< of valid values
    double minimum = NoStatisticValue;
    TimeValue minimumTime = 0;
    double maximum = -NoStatisticValue;
    TimeValue maximumTime = 0;
    double mean = 0;
    double standardDeviation = 0;
    double meanKineticTemperature = 0;
};

/// What is to be computed, how it is to be shown, and the result.
struct MultiFramePrintJob {
    TimeRange range;
    bool exactEnd = false;         ///< else a scan that comes slightly late still belongs to the range
    bool readProjectFiles = false; ///< all automatic files instead of one file
    bool allStatistics = false;    ///< also those that have no column
    bool silent = false;           ///< no busy window and no message
    Flags<StatisticHolder> resultSlots{StatisticHolder::First, StatisticHolder::Second};

    int decimalOption = StatisticPrintOptions().decimals;
    int effectiveDecimals = 0;
    std::vector<StatisticColumn> columns;                 ///< in the order shown
    std::array<int, StatisticColumnCount> columnWidths{}; ///< in characters, by `StatisticColumn`
    std::vector<bool> channelSelection;                   ///< the rows that are printed, by channel position
    QString printerName;                                  ///< empty for the default printer

    bool completed = false; ///< the last computation ran to its end
    std::int64_t scanCount = 0;
    TimeRange scanned; ///< the first and the last scan
    std::vector<ChannelStatistic> results;

    /// Without values for a channel that was added after the computation.
    ChannelStatistic ResultOf(const Channel& channel) const;
};

/// The switches and the decimal option with which a statistics window starts. They outlast the program's run.
StatisticPrintOptions GetStatisticDefaults();
void SetStatisticDefaults(const StatisticPrintOptions& options);

/// Whether the channel can have a row.
bool IsStatisticChannel(const Channel& channel);

/// Selects every such channel or, if the options say so, those of their list.
void SelectStatisticChannels(const CProject& project, MultiFramePrintJob& job, const StatisticPrintOptions& options);

/// By the five switches of the options and the job's own decimal option. The results stay.
void BuildStatisticColumns(const CProject& project, MultiFramePrintJob& job, const StatisticPrintOptions& switches);

/// In pixels. `extraCharacters` widen the columns that show a time.
int GetStatisticColumnWidth(const MultiFramePrintJob& job, StatisticColumn column, int characterWidth,
                            int extraCharacters);
