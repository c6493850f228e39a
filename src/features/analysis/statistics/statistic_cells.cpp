#include "features/analysis/statistics/statistic_cells.h"

#include "common/format.h"
#include "common/numbers/value_format.h"
#include "common/strings/exported_text.h"
#include "common/texts.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "features/analysis/statistics/texts.h"

#include <cmath>

namespace {

using enum StatisticColumn;

constexpr char NoValueText[] = "*****";

int DecimalsOf(const MultiFramePrintJob& job, const Channel& channel)
{
    return job.decimalOption == ChannelFormatDecimals ? channel.settings.decimals : job.decimalOption - 1;
}

/// Nothing for a column of values.
std::optional<QString> LabelOf(const Channel& channel, StatisticColumn column)
{
    switch (column) {
    case Tag:
        return channel.settings.tag;
    case Comment:
        return channel.settings.comment;
    case Unit:
        return channel.settings.unit;
    default:
        return std::nullopt;
    }
}

std::optional<double> ValueOf(const ChannelStatistic& result, StatisticColumn column)
{
    if (result.count == 0)
        return std::nullopt;
    switch (column) {
    case Minimum:
        return result.minimum;
    case Mean:
        return result.mean;
    case Maximum:
        return result.maximum;
    case StandardDeviation:
        return result.standardDeviation;
    case MeanKineticTemperature:
        if (result.meanKineticTemperature != -NoStatisticValue)
            return result.meanKineticTemperature;
        return std::nullopt;
    default:
        return std::nullopt;
    }
}

QByteArray Quoted(QString text)
{
    return '"' + ToStoredText(text.replace(u'"', QStringLiteral("\"\""))) + '"';
}

QByteArray ExportHeader(StatisticColumn column)
{
    const auto cell = [](const Text& header) { return Quoted(LoadResourceText(header)) + ';'; };
    if (column == Minimum)
        return cell(text::StatisticMinimum) + cell(text::TimeOfMinimum);
    if (column == Maximum)
        return cell(text::StatisticMaximum) + cell(text::TimeOfMaximum);
    return Quoted(StatisticColumnHeader(column)) + ';';
}

QByteArray ExportValue(const MultiFramePrintJob& job, const Channel& channel, StatisticColumn column)
{
    const ChannelStatistic result = job.ResultOf(channel);
    const std::optional<double> value = ValueOf(result, column);
    const bool needsSeries = column == StandardDeviation || column == MeanKineticTemperature;
    if (!value || (needsSeries && result.count < 2) || (column == StandardDeviation && !job.completed))
        return Quoted(NoValueText);
    if (needsSeries && job.effectiveDecimals == 0)
        return FormatBytes("%g", *value);
    const int decimals =
        needsSeries ? std::max(job.effectiveDecimals - 1, DecimalsOf(job, channel)) : DecimalsOf(job, channel);
    return FormatBytes("%1.*f", DecimalsWithoutExponent(*value, decimals, GetFormatFlags(channel)), *value);
}

} // namespace

QString StatisticRangeLine(const CProject& project, const MultiFramePrintJob& job, TimeRange range)
{
    return Format("%s: %s - %s: %s: %lld", text::TimeRangeChoice, ProjectTimeToText(project, range.first),
                  ProjectTimeToText(project, range.last), text::StatisticCounts, job.scanCount);
}

QString StatisticColumnHeader(StatisticColumn column)
{
    static constexpr std::array<Text, StatisticColumnCount> Headers{text::Number,
                                                                    text::Tag,
                                                                    text::Comment,
                                                                    text::StatisticMinimumAndTime,
                                                                    text::StatisticMeanValue,
                                                                    text::StatisticMaximumAndTime,
                                                                    text::StatisticDeviation,
                                                                    text::StatisticMkt,
                                                                    text::Unit};
    return LoadResourceText(Headers[static_cast<int>(column)]);
}

int StatisticValueWidth(const MultiFramePrintJob& job)
{
    constexpr int Narrowest = 9;
    constexpr int BesideDecimals = 6;
    return std::max(Narrowest, job.effectiveDecimals + BesideDecimals);
}

int StatisticExtraCharacters(const CProject& project)
{
    constexpr int MillisecondCharacters = 4;
    const auto& interval = project.settings.interval;
    return interval.unit == IntervalUnit::Seconds && interval.seconds < 1 ? MillisecondCharacters : 0;
}

QString StatisticCellText(const MultiFramePrintJob& job, const Channel& channel, StatisticColumn column)
{
    if (column == Number)
        return Format("%03d", channel.number);
    if (const std::optional<QString> label = LabelOf(channel, column))
        return *label;
    const std::optional<double> value = ValueOf(job.ResultOf(channel), column);
    if (!value)
        return Format("  %s  ", NoValueText);
    // The deviation is much smaller than the values, and would be "0.0E6". More than nine digits do not fit.
    constexpr double FirstTooWide = 1e9;
    const bool asChannel = column != StandardDeviation && std::abs(*value) < FirstTooWide;
    return FormatMeasurementValueString(*value, StatisticValueWidth(job), DecimalsOf(job, channel),
                                        asChannel ? GetFormatFlags(channel) : ValueFormat::AutomaticExponent);
}

QString StatisticCellTime(const CProject& project, const ChannelStatistic& result, StatisticColumn column)
{
    if (!IsExtreme(column) || result.count == 0)
        return {};
    return ProjectTimeToText(project, column == Minimum ? result.minimumTime : result.maximumTime);
}

QByteArray FormatStatisticExport(const CProject& project, const MultiFramePrintJob& job,
                                 std::span<const Channel* const> channels, const ExportSettings& settings)
{
    QByteArray out = ToStoredText(StatisticRangeLine(project, job, job.range)) + "\r\n";
    for (const StatisticColumn column : job.columns)
        out += FormatExportLine(settings, ExportHeader(column));
    out += "\r\r\n"; // The format has two carriage returns here.

    const QByteArray separator = FormatExportLine(settings, ";");
    for (const Channel* channel : channels) {
        for (const StatisticColumn column : job.columns) {
            if (column == Number)
                out += QByteArray::number(channel->number);
            else if (const std::optional<QString> label = LabelOf(*channel, column))
                out += separator + Quoted(*label);
            else
                out += separator + FormatExportLine(settings, ExportValue(job, *channel, column));
            if (IsExtreme(column))
                out += separator + Quoted(StatisticCellTime(project, job.ResultOf(*channel), column));
        }
        out += "\r\n";
    }
    return ToExportedText(out);
}
