#include "features/analysis/statistics/statistic_job.h"

#include "engine/project/model/project.h"
#include "engine/settings/startup/last_settings.h"

#include <algorithm>

namespace {

constexpr std::array<int, StatisticColumnCount> DefaultWidths{4, 15, 15, 26, 13, 26, 13, 9, 8};
constexpr int DecimalsInDefaultWidths = 3;
constexpr int NarrowestTextColumn = 10;
constexpr double LetterToDigitWidth = 0.9;
constexpr int LargestDecimalOption = 7;

} // namespace

ChannelStatistic MultiFramePrintJob::ResultOf(const Channel& channel) const
{
    return channel.number <= std::ssize(results) ? results[channel.number - 1] : ChannelStatistic();
}

StatisticPrintOptions GetStatisticDefaults()
{
    const auto [minimum, mean, maximum, deviation, mkt, decimals] = LastSettings()->statisticOptions;
    StatisticPrintOptions options;
    options.minimum = minimum != 0;
    options.mean = mean != 0;
    options.maximum = maximum != 0;
    options.standardDeviation = deviation != 0;
    options.meanKineticTemperature = mkt != 0;
    options.decimals = std::clamp(decimals, ChannelFormatDecimals, LargestDecimalOption);
    return options;
}

void SetStatisticDefaults(const StatisticPrintOptions& options)
{
    ChangeLastSettings([&](LastSettingsInfo& last) {
        last.statisticOptions = {
            options.minimum, options.mean, options.maximum, options.standardDeviation, options.meanKineticTemperature,
            options.decimals};
    });
}

bool IsStatisticChannel(const Channel& channel)
{
    return channel.settings.display.Has(DisplayFlag::Text) && channel.recorded.takesPart &&
           (channel.IsStored() || !channel.settings.formula.isEmpty());
}

void SelectStatisticChannels(const CProject& project, MultiFramePrintJob& job, const StatisticPrintOptions& options)
{
    job.channelSelection.assign(project.channels.Count(), !options.selectedChannels);
    for (const int number : options.channels) {
        if (project.channels.Find(number))
            job.channelSelection[number - 1] = true;
    }
    for (const Channel& channel : project.channels) {
        if (!IsStatisticChannel(channel))
            job.channelSelection[channel.number - 1] = false;
    }
}

void BuildStatisticColumns(const CProject& project, MultiFramePrintJob& job, const StatisticPrintOptions& switches)
{
    using enum StatisticColumn;
    int decimals = 0;
    int longestTag = 0;
    int longestComment = 0;
    for (const Channel& channel : project.channels) {
        decimals = std::max(decimals, channel.settings.decimals);
        longestTag = std::max(longestTag, static_cast<int>(channel.settings.tag.size()));
        longestComment = std::max(longestComment, static_cast<int>(channel.settings.comment.size()));
    }
    job.effectiveDecimals = job.decimalOption == ChannelFormatDecimals ? decimals : job.decimalOption;

    job.columnWidths = DefaultWidths;
    const auto width = [&job](StatisticColumn column) -> int& { return job.columnWidths[static_cast<int>(column)]; };
    for (const StatisticColumn column : {Minimum, Mean, Maximum, StandardDeviation, MeanKineticTemperature})
        width(column) += std::max(job.effectiveDecimals - DecimalsInDefaultWidths, 0);
    width(Tag) = std::max(longestTag, NarrowestTextColumn);
    width(Comment) = std::max(longestComment, NarrowestTextColumn);

    const std::pair<StatisticColumn, bool> choices[] = {{Number, true},
                                                        {Tag, longestTag > 0},
                                                        {Comment, longestComment > 0},
                                                        {Minimum, switches.minimum},
                                                        {Mean, switches.mean},
                                                        {Maximum, switches.maximum},
                                                        {StandardDeviation, switches.standardDeviation},
                                                        {MeanKineticTemperature, switches.meanKineticTemperature},
                                                        {Unit, true}};
    job.columns.clear();
    for (const auto& [column, shown] : choices) {
        if (shown)
            job.columns.push_back(column);
    }
}

int GetStatisticColumnWidth(const MultiFramePrintJob& job, StatisticColumn column, int characterWidth,
                            int extraCharacters)
{
    const int width =
        characterWidth * (job.columnWidths[static_cast<int>(column)] + (IsExtreme(column) ? extraCharacters : 0));
    const bool isText = column == StatisticColumn::Tag || column == StatisticColumn::Comment;
    return isText ? static_cast<int>(width * LetterToDigitWidth) : width;
}
