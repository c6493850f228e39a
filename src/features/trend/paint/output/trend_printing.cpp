#include "features/trend/paint/output/trend_printing.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/numbers/numeric.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/change/channel_watch.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/channels/trend_channel_display.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/printouts.h"
#include "features/trend/paint/charts/screen_layout.h"
#include "features/trend/paint/charts/x_range.h"
#include "features/trend/paint/state/graph_axes.h"
#include "features/trend/paint/state/graph_setup.h"
#include "features/trend/paint/trend_picture.h"
#include "platform/stop_signal.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"

#include <QScopeGuard>

#include <cmath>

namespace {

/// Pages are drawn in tenths of a millimetre whatever the printer's resolution, so that thin lines stay visible.
constexpr double PagePixelsPerInch = 254;
constexpr int MaxPages = 10000;

TimeRange PrintedTimes(const GraphState& state)
{
    return state.HasTimeAxis() ? VisibleTimes(state) : TimeRange{state.startTime, state.endTime};
}

PrintoutCode CodeOf(const GraphState& state)
{
    using enum PrintoutCode;
    const bool job = state.printPending != PrintPending::None;
    return state.online ? (job ? OnlineTrendJob : OnlineTrend) : (job ? OfflineTrendJob : OfflineTrend);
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

/// The visible range of a trend, page by page.
class TrendPages : public PageContent {
public:
    explicit TrendPages(GraphState& state) : m_state(state), m_channels(state.project) {}
    explicit TrendPages(std::unique_ptr<GraphState> state)
        : m_ownState(std::move(state)), m_state(*m_ownState), m_channels(m_state.project)
    {
    }

    int Paginate(QPainter&, const OutputArea&, const OutputArea&) override
    {
        m_pages = m_state.HasTimeAxis()
                      ? SplitPrintRange(VisibleRange(m_state), m_state.printOptions, SecondsPerAxisUnit(m_state))
                      : std::vector{VisibleRange(m_state)};
        if (m_pages.size() > 1)
            m_state.xAutoScale = false;
        return static_cast<int>(m_pages.size());
    }

    bool PrintPage(QPainter& painter, const OutputArea& area, int page) override
    {
        // Writing the page before took a while.
        const bool goesOn = page == 0 || !m_state.reportOutput || m_state.reportOutput(1.0 * page / m_pages.size());
        if (!goesOn || m_channels.WereReplaced()) {
            m_state.outputCancelled = true;
            return false;
        }
        if (m_pages.size() > 1)
            SetVisibleRange(m_state, m_pages[page]);
        Rect plot = ToRect(ScaleToArea(painter, area, PagePixelsPerInch));
        PrepareDrawingSurface(m_state, painter, plot, GraphTarget::Printer);
        if (m_state.printCursorValues)
            plot = m_state.printCursorValues(painter, plot);
        m_state.outputShare = {1.0 * page / m_pages.size(), (page + 1.0) / m_pages.size()};
        PaintTrend(m_state, painter, plot, GraphTarget::Printer);
        return !m_state.dataFileMissing && !m_state.outputCancelled;
    }

    bool MayPause() const override { return m_state.reportOutput != nullptr; }
    bool IsCancelled() const override { return m_state.outputCancelled || PageContent::IsCancelled(); }
    bool RepeatsAsMaster() const override { return true; }

private:
    std::unique_ptr<GraphState> m_ownState;
    GraphState& m_state;
    const ChannelWatch m_channels;
    std::vector<AxisRange> m_pages;
};

/// With the channels that have curves, and their colours on paper.
PrintScope ScopeOf(const GraphState& state, const QString& printId)
{
    const auto colorOf = [&state](const Channel& channel) {
        return state.MainChart().PrintColor(ChannelStyle(state, channel).color);
    };
    auto settings = std::make_shared<GraphSettings>(CaptureGraphSettings(state));
    settings->print = state.printOptions;
    PrintScope scope{.project = &state.project,
                     .printId = printId,
                     .range = PrintedTimes(state),
                     .legend = LegendSource{AllocBitBuffer(state.project.channels.Count()), colorOf},
                     .trendSettings = settings};
    for (const Channel& channel : state.project.channels) {
        for (int screen = 0; screen < state.screenCount; ++screen) {
            if (!ChannelStyle(state, channel).visible || !ScreenShowsChannel(state, channel, screen))
                continue;
            SetBit(scope.legend->channels, channel.number - 1);
            settings->screens[screen].channels.push_back(channel.number - 1);
        }
    }
    scope.channels = BitsToIntList(scope.legend->channels, state.project.channels.Count(), 1);
    return scope;
}

/// Null when the project closes or has no such data.
std::unique_ptr<GraphState> MakePrintState(CProject& project, const GraphicPrintJobInfo& request)
{
    if (project.document.closing)
        return nullptr;
    UpdateDataFileInfo(project);
    auto state = std::make_unique<GraphState>(project);
    state->windowKind = GraphWindowKind::Print;
    InitGraphState(*state, &request);
    if (state->timeRangeMode == 0 && !FileExists(state->currentFile)) {
        WriteLogLine(Format("PrintGraphic: the data file %s does not exist", state->currentFile));
        return nullptr;
    }
    // The windows are not to stand still for a long recording.
    state->reportOutput = [&project](double) {
        PumpOneMessage();
        return !project.document.closing && !platform::IsStopRequested();
    };
    FindVisibleRange(*state);
    return state;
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

bool PrintTrend(GraphState& state, QPagedPaintDevice& printer, const PageLayout* layout, const QString& printId,
                std::optional<TimeRange> range)
{
    CProject& project = state.project;
    if (project.document.closing)
        return false;
    const ProjectUse use(project);
    const auto restore =
        qScopeGuard([&, finished = project.autoFiles.lastFinishedFile.Get(), name = project.autoFiles.recordName.Get(),
                     autoScale = state.xAutoScale, x = state.MainChart().x, full = state.fullRange] {
            // A file that was completed meanwhile has brought its own.
            if (project.autoFiles.lastFinishedFile.Get() == finished)
                project.autoFiles.recordName = name;
            state.xAutoScale = autoScale;
            state.MainChart().x = x;
            state.fullRange = full;
        });
    return Guarded("GraphView::GraphPrint", [&] {
        if (project.settings.autoFile.IsOn())
            project.autoFiles.recordName = GetFileTitleAfterTilde(state.currentFile, false);
        FindVisibleRange(state);
        if (range) {
            state.xAutoScale = false;
            SetVisibleRange(state, {TimeToAxis(state, range->first), TimeToAxis(state, range->last)});
        }
        AnnouncePrintout(project, PrintedTimes(state), CodeOf(state));
        // The legends are drawn before the first curve.
        state.MainChart().printing = true;
        TrendPages pages(state);
        const bool printed = PrintPages(printer, pages, layout, ScopeOf(state, printId));
        // Also between two pages, when the project or the program is closing.
        state.outputCancelled = pages.IsCancelled();
        return printed;
    });
}

void DeletePrintedFile(GraphState& state)
{
    CProject& project = state.project;
    // A network folder does not show the server's lock.
    const bool beingWritten = project.remote.runsOnServer || IsRecordedElsewhere(project) ||
                              (project.IsMeasuring() && IsSamePath(state.currentFile, project.files.onlineDataFile));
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
    const QString name = ProjectName(project);
    if (project.settings.autoFile.IsOn() && !request.dataFile.isEmpty())
        return Format("ZELK trend %s~%s", name, GetFileTitleAfterTilde(request.dataFile, false));
    return Format("ZELK trend %s_%s", name, TimeStamp());
}

bool PrintTrendJob(CProject& project, const GraphicPrintJobInfo& request, QPagedPaintDevice& printer,
                   const PageLayout* layout, const QString& printId)
{
    return Guarded("PrintGraphic", [&] {
        const ProjectUse use(project);
        const std::unique_ptr<GraphState> state = MakePrintState(project, request);
        if (!state || !PrintTrend(*state, printer, layout, printId))
            return false;
        DeletePrintedFile(*state);
        return true;
    });
}

std::unique_ptr<PageContent> MakeTrendContent(CProject& project, const GraphicPrintJobInfo& request)
{
    std::unique_ptr<GraphState> state = MakePrintState(project, request);
    return state ? std::make_unique<TrendPages>(std::move(state)) : nullptr;
}
