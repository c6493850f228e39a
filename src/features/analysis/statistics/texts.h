#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text StatisticMinimumAndTime{1360, "Minimum value / time"};
inline constexpr Text StatisticMeanValue{1361, "Mean value"};
inline constexpr Text StatisticMaximumAndTime{1362, "Maximum value / time"};
inline constexpr Text StatisticDeviation{1363, "Std deviation"};
inline constexpr Text StatisticTitle{1364, "Statistic"};
inline constexpr Text ComputingStatistics{1383, "Computing statistics..."};
inline constexpr Text StatisticCounts{1408, "Counts"};
inline constexpr Text ExportStatisticsTitle{1612, "Export statistics"};
inline constexpr Text StatisticMinimum{1613, "Minimum"};
inline constexpr Text StatisticMaximum{1614, "Maximimum"};
inline constexpr Text TimeOfMinimum{1615, "Time of minimum"};
inline constexpr Text TimeOfMaximum{1616, "Time of maximum"};
inline constexpr Text StatisticMkt{1851, "MKT"};
inline constexpr Text FilterExcelFiles{2524, "Excel files (*.xls)"};
inline constexpr Text FromStartOfFile{2525, "From start of file"};
inline constexpr Text StatisticsTopic{3468, "Statistics"};
} // namespace text
