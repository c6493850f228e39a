#include "features/trend/paint/output/trend_printing.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/hooks/script_host.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/saving/save_manager.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/charts/x_range.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/trend_picture.h"
#include "toolkit/paint/primitives.h"

#include <QPagedPaintDevice>
#include <QScopeGuard>

#include <cmath>

namespace {

/// Pages are drawn in tenths of a millimetre whatever the printer's resolution, so that thin lines stay visible.
constexpr double PagePixelsPerInch = 254;
constexpr int MaxPages = 10000;
constexpr double SaveWaitSeconds = 5;

/// What the print script is told.
enum class PrintSource {
    Offline = 2,
    Online = 3,
    OfflineJob = 7,
    OnlineJob = 8
};

void RunPrintScript(const GraphState& state)
{
    using enum PrintSource;
    const bool job = state.printPending != PrintPending::None;
    const PrintSource source = state.online ? (job ? OnlineJob : Online) : (job ? OfflineJob : Offline);
    {
        const std::scoped_lock lock(DataFileLock());
        state.project.recorded.printRange =
            state.HasTimeAxis() ? VisibleTimes(state) : TimeRange{state.startTime, state.endTime};
    }
    Connected<ScriptHost>().CallScriptEvent(state.project, ScriptEvent::BeforePrinting,
                                            {.waitForScripts = true, .argument = static_cast<int>(source)});
}

/// A state that was never painted has no visible range yet.
void FindVisibleRange(GraphState& state)
{
    if (!VisibleRange(state).IsUnset())
        return;
    state.xAutoScale = false;
    UpdateTimeStep(state);
    ConfigureXAxis(state);
}

void PrintPage(GraphState& state, QPainter& painter, const Rect& page, int number, int total)
{
    PrepareDrawingSurface(state, painter, page, GraphTarget::Printer);
    Rect area = page;
    area.bottom -= state.layout.charHeight;
    painter.setPen(Qt::black);
    TextOutCentered(painter, page.Width() / 2, area.bottom, Format("%d / %d", number, total));
    if (state.printCursorValues)
        area = state.printCursorValues(painter, area);
    PaintTrend(state, painter, area, GraphTarget::Printer);
}

bool PrintPages(GraphState& state, QPagedPaintDevice& printer)
{
    const std::vector<AxisRange> pages =
        state.HasTimeAxis() ? SplitPrintRange(VisibleRange(state), state.printOptions, SecondsPerAxisUnit(state))
                            : std::vector{VisibleRange(state)};
    if (pages.size() > 1)
        state.xAutoScale = false;
    QPainter painter;
    if (!painter.begin(&printer))
        return false;
    const double scale = printer.logicalDpiY() / PagePixelsPerInch;
    painter.scale(scale, scale);
    const Rect page{0, 0, TruncateToInt(printer.width() / scale), TruncateToInt(printer.height() / scale)};
    for (int index = 0; index < std::ssize(pages); ++index) {
        if (index > 0 && !printer.newPage())
            return false;
        if (pages.size() > 1)
            SetVisibleRange(state, pages[index]);
        PrintPage(state, painter, page, index + 1, static_cast<int>(pages.size()));
    }
    return painter.end() && !state.dataFileMissing;
}

QString ProjectName(const CProject& project)
{
    const bool batch =
        project.settings.origin == ProjectOrigin::BatchFile && !project.files.batchFilePath.Get().isEmpty();
    return GetFileBaseName(batch ? project.files.batchFilePath : project.files.path);
}

/// The name is added afterwards: it may hold what looks like a placeholder.
QString TimeStamp()
{
    return ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y2$M$D $H$I$S");
}

} // namespace

std::vector<AxisRange> SplitPrintRange(AxisRange range, const TrendPrintOptions& options, double secondsPerUnit)
{
    int count = std::clamp(options.pageCount, 1, MaxPages);
    double span = range.Span() / count;
    if (options.splitMode == GraphicPrintOptions::PageMode::TimePerPage && options.pageSpanValue > 0) {
        span = options.pageSpanValue * SecondsPerUnit(static_cast<TimeUnit>(options.pageSpanUnit)) / secondsPerUnit;
        count = std::clamp(TruncateToInt(std::ceil(range.Span() / span - Tolerance)), 1, MaxPages);
    }
    std::vector<AxisRange> pages;
    for (int page = 0; page < count; ++page)
        pages.push_back({range.start + page * span, range.start + (page + 1) * span});
    return pages;
}

QString TrendPrintJobName(const GraphState& state)
{
    QString name = ProjectName(state.project);
    if (state.printPending == PrintPending::None || state.printMode == GraphicPrintJobInfo::WithDialog)
        return name;
    if (const QString part = GetFileTitleAfterTilde(state.currentFile, true);
        state.timeRangeMode == 0 && !part.isEmpty())
        name += u'~' + part;
    return Format("ZELK %s graphic <%s> %s", state.online ? "Online" : "Offline", name, TimeStamp());
}

bool PrintTrend(GraphState& state, QPagedPaintDevice& printer)
{
    CProject& project = state.project;
    if (project.document.closing)
        return false;
    const ProjectUse use(project);
    const auto restore = qScopeGuard([&, name = project.autoFiles.recordName.Get(), autoScale = state.xAutoScale,
                                      x = state.MainChart().x, full = state.fullRange] {
        project.autoFiles.recordName = name;
        state.xAutoScale = autoScale;
        state.MainChart().x = x;
        state.fullRange = full;
    });
    return Guarded("GraphView::GraphPrint", [&] {
        if (project.settings.autoFile.IsOn())
            project.autoFiles.recordName = GetFileTitleAfterTilde(state.currentFile, false);
        FindVisibleRange(state);
        RunPrintScript(state);
        return PrintPages(state, printer);
    });
}

void DeletePrintedFile(GraphState& state)
{
    CProject& project = state.project;
    const bool beingWritten = project.IsMeasuring() && IsSamePath(state.currentFile, project.files.onlineDataFile);
    // A printed section is not the file.
    if (!state.deleteAfterPrint || beingWritten || state.timeRangeMode != 0 || RemoveFile(state.currentFile) != FILE_OK)
        return;
    RemoveFile(MakeDeviceDataFileName(state.currentFile));
    {
        const std::scoped_lock lock(AutoFileListLock());
        if (IsSamePath(project.autoFiles.selected.path, state.currentFile)) {
            project.autoFiles.selected = {};
            project.autoFiles.selectedIndex = 0;
        }
    }
    UpdateDataFileInfo(project);
    Connected<ProjectViews>().RefreshTitles(project);
}

QString TrendPrintJobName(const CProject& project, const GraphicPrintJobInfo& request)
{
    if (!request.jobName.isEmpty())
        return ExpandTimePlaceholders(GetLocalTimeSeconds(), request.jobName);
    const QString name = GetFileBaseName(project.files.path);
    if (project.settings.autoFile.IsOn() && !request.dataFile.isEmpty())
        return Format("ZELK trend %s~%s", name, GetFileTitleAfterTilde(request.dataFile, false));
    return Format("ZELK trend %s_%s", name, TimeStamp());
}

bool PrintTrendJob(CProject& project, const GraphicPrintJobInfo& request, QPagedPaintDevice& printer)
{
    return Guarded("PrintGraphic", [&] {
        if (project.document.closing || !TheSaveManager().WaitForProjectSaved(project, SaveWaitSeconds))
            return false;
        const ProjectUse use(project);
        UpdateDataFileInfo(project);
        GraphState state(project);
        state.windowKind = GraphWindowKind::Print;
        InitGraphState(state, &request);
        if (state.timeRangeMode == 0 && !FileExists(state.currentFile))
            return false;
        if (!PrintTrend(state, printer))
            return false;
        DeletePrintedFile(state);
        return true;
    });
}
