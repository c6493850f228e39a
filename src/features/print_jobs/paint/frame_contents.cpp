#include "features/print_jobs/paint/frame_contents.h"

#include "common/busy.h"
#include "common/connector.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "features/print_jobs/paint/list_tables.h"
#include "features/print_jobs/paint/recorded_contents.h"
#include "features/trend/paint/output/trend_printing.h"
#include "features/value_windows/paint/statistics/statistic_table.h"

#include <numeric>
#include <set>

namespace {

// The records of a run's start and stop lie just outside its data.
constexpr double AuditLeadSeconds = 60;
constexpr double AuditLagSeconds = 10;

/// Empty for all.
std::vector<int> ChannelsOf(const LayoutItem& frame, const PrintScope& scope)
{
    if (frame.channelMode == FrameChannels::Selected)
        return {frame.channels.begin(), frame.channels.end()};
    return frame.channelMode == FrameChannels::OfMaster ? scope.channels : std::vector<int>();
}

std::unique_ptr<PageContent> TableContent(std::optional<GridInfo> table)
{
    return table ? std::make_unique<GridSheetContent>(std::vector{std::move(*table)}) : nullptr;
}

std::unique_ptr<PageContent> AlarmContent(const LayoutItem& frame, const PrintScope& scope)
{
    AlarmPrintOptions options;
    options.items = {};
    options.channels = ChannelsOf(frame, scope);
    options.selectedChannels = !options.channels.empty();
    GridInfo table;
    DoLongWork("Printing...", BusyFlag::NoCancel,
               [&](const WorkReport&) { table = MakeAlarmTable(*scope.project, scope.range, options); });
    return TableContent(std::move(table));
}

std::unique_ptr<PageContent> StatisticContent(const LayoutItem& frame, const PrintScope& scope)
{
    StatisticPrintOptions options;
    options.channels = ChannelsOf(frame, scope);
    options.selectedChannels = !options.channels.empty();
    options.minimum = frame.frameOptions[FrameMinimum];
    options.mean = frame.frameOptions[FrameMean];
    options.maximum = frame.frameOptions[FrameMaximum];
    options.standardDeviation = frame.frameOptions[FrameDeviation];
    options.meanKineticTemperature = frame.frameOptions[FrameMkt];
    options.decimals = std::clamp(frame.frameOptions[FrameDecimals], 0, MostFrameDecimals + 1);
    std::optional<MultiFramePrintJob> job =
        ComputeStatisticJob(*scope.project, options, scope.range, {}, scope.exactEnd);
    return job ? std::make_unique<StatisticPrintout>(*scope.project, std::move(*job)) : nullptr;
}

std::unique_ptr<PageContent> NumericContent(const LayoutItem& frame, const PrintScope& scope)
{
    CProject& project = *scope.project;
    NumTable table = MakeNumTable(project, CompleteRange(project, scope.range, {}), {});
    table.look.relativeTime = frame.frameOptions[FrameAbsoluteTime] == 0;
    if (!frame.textColumns.IsEmpty())
        table.look.headers = Flags<NumHeader>::FromRaw(frame.textColumns.Raw());
    NumPrintJob job{scope.range, PrintedPositions(project, ChannelsOf(frame, scope)), frame.reductionScans};
    if (frame.reductionMode == FrameReduction::PageCount)
        job.mostRowPages = frame.reductionPages;
    return std::make_unique<NumPrintout>(std::move(table), std::move(job));
}

std::unique_ptr<PageContent> GraphicContent(const LayoutItem& frame, const PrintScope& scope)
{
    const bool layoutChannels = frame.channelMode == FrameChannels::OfWindowLayout;
    const auto stored = frame.useWindowLayout || layoutChannels
                            ? Connected<WindowLayouts>().GetLayoutGraphSettings(*scope.project, frame.windowLayoutName)
                            : nullptr;
    GraphSettings settings = stored ? *stored : scope.trendSettings ? *scope.trendSettings : GraphSettings();
    if (scope.trendSettings)
        settings.print = scope.trendSettings->print;
    if (!stored || !layoutChannels) {
        for (GraphScreenSettings& screen : settings.screens)
            screen.channels.clear();
    }
    settings.start = scope.range.first;
    settings.end = scope.range.last;
    return MakeTrendContent(*scope.project, {.channels = ChannelsOf(frame, scope), .settings = settings});
}

} // namespace

std::unique_ptr<PageContent> FrameContents::MakeContent(const LayoutItem& frame, const PrintScope& scope)
{
    switch (frame.frameType) {
    case FrameType::Alarms:
        return AlarmContent(frame, scope);
    case FrameType::Statistic:
        return StatisticContent(frame, scope);
    case FrameType::Text:
        return NumericContent(frame, scope);
    case FrameType::Events:
        return TableContent(MakeEventTable(*scope.project, scope.range));
    case FrameType::Graphic:
        return GraphicContent(frame, scope);
    case FrameType::AuditTrail:
        return TableContent(
            MakeAuditTrailTable({scope.range.first - AuditLeadSeconds, scope.range.last + AuditLagSeconds},
                                frame.channelMode == FrameChannels::All ? nullptr : scope.project));
    default:
        return nullptr;
    }
}

std::vector<int> FrameContents::WindowLayoutChannels(CProject& project, const QString& reference)
{
    std::set<int> numbers;
    if (const auto settings = Connected<WindowLayouts>().GetLayoutGraphSettings(project, reference)) {
        for (const GraphScreenSettings& screen : settings->screens) {
            for (const int position : screen.channels)
                numbers.insert(position + 1);
        }
    }
    std::vector<int> all(project.channels.Count());
    std::iota(all.begin(), all.end(), 1);
    return numbers.empty() ? all : std::vector(numbers.begin(), numbers.end());
}
