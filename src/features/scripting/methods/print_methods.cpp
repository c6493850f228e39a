#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/string_lists.h"
#include "common/time/clock.h"
#include "engine/hooks/print_queue.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/queues/script_queue.h"
#include "features/scripting/methods/script_ranges.h"
#include "features/scripting/project_api.h"

namespace script {

namespace {

PrintQueue& Queue()
{
    return Connected<PrintQueue>();
}

enum class TrendPrintFlag : int {
    DefaultPageLayout = 0x1,
    BatchWindowLayout = 0x2,
    WithDialog = 0x4,
    DeleteFile = 0x8,
    CommonLayout = 0x10,
    IgnoreChannels = 0x20,
    Fast = 0x40,
};

/// An OLE date as a number, with a point or a comma.
TimeValue ReadTime(QString line)
{
    return std::max(OleDate{LeadingDouble(line.replace(',', '.'))}.Clock(), 0.0);
}

/// The lines are channels, start, end, pages, printer and job name.
TrendPrintJob ReadTrendOptions(const CProject& project, const QString& options)
{
    constexpr int LineCount = 6;
    constexpr int AsInLayout = 2;
    const QStringList lines = SplitString(QString(options).remove('\r'), '\n', false, LineCount);
    TrendPrintJob job{.range = {ReadTime(lines[1]), ReadTime(lines[2])},
                      .printer = lines[4],
                      .jobName = lines[5],
                      .channels = ParseUIntList(lines[0], 0, project.channels.Count(), 1)};
    int autoScale = job.range.last != 0 ? 0 : AsInLayout;
    ScanNumbers(lines[3].toLatin1(), autoScale, job.pageMode, job.pageCount, job.pageSpan, job.pageSpanUnit);
    if (autoScale != AsInLayout)
        job.autoScaleX = autoScale != 0;
    return job;
}

bool PrintOfflineTrend2(CProject& project, const QString& options, const QString& windowLayout, const QString& dataFile,
                        const QString& pageLayout, int bits)
{
    using enum TrendPrintFlag;
    constexpr int DialogPrintMode = 2;
    const auto flags = Flags<TrendPrintFlag>::FromRaw(bits);
    TrendPrintJob job = ReadTrendOptions(project, options);
    job.windowLayout = windowLayout;
    if (windowLayout.isEmpty() && flags.Has(BatchWindowLayout) && project.settings.origin == ProjectOrigin::BatchFile)
        job.windowLayout = Connected<WindowLayouts>().LayoutNames(&project).value(0);
    job.layoutFile = pageLayout;
    if (pageLayout.isEmpty() && flags.Has(DefaultPageLayout))
        job.layoutFile = project.settings.defaultPrintLayouts[static_cast<int>(PrintLayoutSlot::OfflineGraphic)];
    job.printMode = flags.Has(WithDialog) ? DialogPrintMode : 0;
    job.deleteAfterPrint = flags.Has(DeleteFile);
    job.commonLayout = flags.Has(CommonLayout);
    job.ignoreChannels = flags.Has(IgnoreChannels);
    job.fastPrintout = flags.Has(Fast);
    job.dataFile = GetFileTitleAfterTilde(dataFile, false);
    Queue().QueueGraphicPrintJob(project, job);
    return true;
}

bool PrintOfflineTrend(CProject& project, const QString& windowLayout, const QString& dataFile,
                       const QString& pageLayout, int flags)
{
    return PrintOfflineTrend2(project, {}, windowLayout, dataFile, pageLayout, flags);
}

/// An end of 0 stays open: what has just happened is newer than the saved data.
TimeRange ListRange(const CProject& project, OleDate from, OleDate to)
{
    return {RangeOf(project, from, to).first, to.days == 0 ? 0 : to.Clock()};
}

/// The texts are the page layout and the printer.
bool PrintAlarms(CProject& project, OleDate from, OleDate to, const QString& channels, const QString& texts, int flags)
{
    constexpr int AsStatistics = 0x1;
    const TimeRange range = ListRange(project, from, to);
    const std::array<QString, 3> lines = SplitThreeLines(texts);
    ScheduledAlarmPrint print;
    AlarmPrintOptions& options = print.options;
    options.selectedChannels = !channels.isEmpty();
    options.channels = ChannelsOf(project, channels);
    options.reportType = flags & AsStatistics ? AlarmReportType::Statistics : AlarmReportType::List;
    options.printLayout = lines[0];
    options.printer = lines[1];
    options.range.mode = PrintRangeMode::ExplicitSpan;
    options.spanStart = range.first;
    options.spanEnd = range.last;
    Queue().QueueAlarmListPrintJob(project, print);
    return true;
}

bool PrintEvents(CProject& project, OleDate from, OleDate to, const QString& jobText, int)
{
    const TimeRange range = ListRange(project, from, to);
    Queue().QueueEventsPrintJob(project, range.first, range.last, jobText);
    return true;
}

bool PrintAuditTrail(OleDate from, OleDate to, const QString& pageLayout, const QString& printer, int)
{
    if (from.days == 0 || to.days == 0)
        return false;
    Queue().QueueAuditTrailPrintJob(from.Clock(), to.Clock(),
                                    printer.isEmpty() ? pageLayout : pageLayout + '\n' + printer);
    return true;
}

bool PrintRA(CProject& project, const QString& name, OleDate time, const QString& pageLayout, const QString& printer,
             int)
{
    Queue().QueueRAPrintJob(project, {name, time.Clock(), pageLayout, SplitThreeLines(printer)[0]});
    return true;
}

bool PrintNumeric(CProject& project, const QString& channels, OleDate from, OleDate to, const QString& pageLayout,
                  const QString& printer, const QString& documentName, int)
{
    const std::vector<int> numbers =
        ChannelsOf(project, channels.isEmpty() ? "1-" + QString::number(project.channels.Count()) : channels);
    return !numbers.empty() && Queue().PrintNumericTable(project, {.range = RangeOf(project, from, to),
                                                                   .layoutFile = pageLayout,
                                                                   .channels = numbers,
                                                                   .printer = printer,
                                                                   .documentName = SplitThreeLines(documentName)[0]});
}

bool PrintLayout(const QString& jobText, int)
{
    Queue().QueueLayoutPrintJob(GetActiveProject().get(), jobText);
    return true;
}

/// Unlike the others, 0 when it was queued.
bool PrintTable(CProject& project, const QString& taggedText, int flags)
{
    return !ApiPrintTable(&project, taggedText, flags);
}

void SetPrintID(const QString& id, int)
{
    Queue().SetPrintID(id);
}

/// A printout that the script has interrupted cannot end before the script does.
bool WaitsInVain()
{
    constexpr double LongestWaitSeconds = 60;
    static int run = 0;
    static double since = 0;
    const double now = GetPerformanceSeconds();
    const int formerRun = std::exchange(run, CurrentScript().runNumber);
    if (run != formerRun || !Queue().IsPrinting())
        since = now;
    return now - since > LongestWaitSeconds;
}

bool GetPrintStatus(int)
{
    return Queue().QueuedJobCount() > 0 && !WaitsInVain();
}

template <TimeValue TimeRange::*End>
OleDate GetPrintTime(CProject& project)
{
    const std::scoped_lock lock(DataFileLock());
    return OleDate::Of(project.recorded.printRange.*End);
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(PrintOfflineTrend),
    SCRIPT_METHOD(PrintOfflineTrend2),
    SCRIPT_METHOD(PrintAlarms),
    SCRIPT_METHOD(PrintEvents),
    SCRIPT_METHOD(PrintAuditTrail),
    SCRIPT_METHOD(PrintRA),
    SCRIPT_METHOD(PrintNumeric),
    SCRIPT_METHOD(PrintLayout),
    SCRIPT_METHOD(PrintTable),
    SCRIPT_METHOD(SetPrintID),
    SCRIPT_METHOD(GetPrintStatus),
    Method<GetPrintTime<&TimeRange::first>>("GetPrintStartTime"),
    Method<GetPrintTime<&TimeRange::last>>("GetPrintEndTime"),
};

} // namespace

ScriptMethods PrintMethods()
{
    return Methods;
}

} // namespace script
