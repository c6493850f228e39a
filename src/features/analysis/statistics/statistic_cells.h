#pragma once

// The texts of the statistics table, in the window, on paper and in the export file. GUI thread.

#include "engine/hooks/export_settings.h"
#include "features/analysis/statistics/statistic_job.h"

#include <span>

/// "Time range: from - to: Counts: n".
QString StatisticRangeLine(const CProject& project, const MultiFramePrintJob& job, TimeRange range);
QString StatisticColumnHeader(StatisticColumn column);

/// In characters.
int StatisticValueWidth(const MultiFramePrintJob& job);
/// What times with milliseconds need beyond the usual column.
int StatisticExtraCharacters(const CProject& project);

/// Asterisks stand for a value that there is not.
QString StatisticCellText(const MultiFramePrintJob& job, const Channel& channel, StatisticColumn column);
/// When the minimum or the maximum was reached; empty for other columns and without values.
QString StatisticCellTime(const CProject& project, const ChannelStatistic& result, StatisticColumn column);

/// The content of the export file, with a line for each of the channels.
QByteArray FormatStatisticExport(const CProject& project, const MultiFramePrintJob& job,
                                 std::span<const Channel* const> channels, const ExportSettings& settings);
