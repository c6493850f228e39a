#include "engine/project/runtime/printouts.h"

#include "common/connector.h"
#include "common/time/waits.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"

void QueueGraphicPrintout(CProject& project, int occasion, const QString& dataFile)
{
    const GraphicPrintOptions& options = project.settings.automation.graphicPrints.at(occasion);
    Connected<PrintQueue>().QueueGraphicPrintJob(
        project, {.windowLayout = options.useWindowLayout ? options.windowLayout : QString(),
                  .layoutFile = options.usePrintLayout ? options.printLayoutFile : QString(),
                  .dataFile = dataFile,
                  .printer = options.printer,
                  .channels = options.channels,
                  .pageMode = options.pageMode,
                  .pageCount = options.pageCount,
                  .pageSpan = options.timeRange,
                  .pageSpanUnit = options.timeUnit,
                  .autoScaleX = options.autoscaleXAxis,
                  .ignoreChannels = options.channelSelection == GraphicPrintOptions::ChannelSelection::All});
}

void QueueStatisticsPrintout(CProject& project, int occasion, const QString& dataFile)
{
    const StatisticPrintOptions& options = project.settings.automation.statisticPrints.at(occasion);
    const TimeValue from = ComputeRelativeStartTime(options.range.mode == PrintRangeMode::Last, options.range.count,
                                                    static_cast<RelativeTimeUnit>(options.range.unit), 0);
    Connected<PrintQueue>().QueueStatisticsPrintJob(project, options, {from, 0}, dataFile);
}

void QueueAlarmPrintout(CProject& project, int occasion, TimeRange fileTimes)
{
    ScheduledAlarmPrint print = project.settings.automation.alarmPrints.at(occasion);
    if (print.options.range.mode == PrintRangeMode::SinceLastTrigger) {
        print.options.range.mode = PrintRangeMode::ExplicitSpan;
        print.options.spanStart = fileTimes.first;
        print.options.spanEnd = fileTimes.last;
    }
    Connected<PrintQueue>().QueueAlarmListPrintJob(project, print);
}

void SetPrintRange(CProject& project, TimeRange range)
{
    const std::scoped_lock lock(DataFileLock());
    project.recorded.printRange = range;
}

void AnnouncePrintout(CProject& project, TimeRange range, PrintoutCode code)
{
    SetPrintRange(project, range);
    Connected<ScriptHost>().CallScriptEvent(project, ScriptEvent::BeforePrinting,
                                            {.waitForScripts = true, .argument = static_cast<int>(code)});
}
