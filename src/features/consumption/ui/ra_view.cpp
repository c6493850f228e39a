#include "features/consumption/ui/ra_view.h"

#include "common/system/gui_call.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/printouts.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/users/user_access.h"
#include "features/consumption/texts.h"
#include "features/consumption/ui/analysis_dialogs.h"
#include "toolkit/dialogs/time_dialog.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/menus/command_ids.h"
#include "workbench/main/window_openers.h"

#include <QScopedValueRollback>

namespace {

constexpr QSize DefaultSize{800, 480};
constexpr int HeadlineHeight = 13;

class RAFrame : public LiveFrame {
public:
    using LiveFrame::LiveFrame;

    Flags<FrameLock> Locks() const override
    {
        const Flags<FrameLock> locks = LiveFrame::Locks();
        return locks.IsEmpty() ? locks : locks | FrameLock::Close;
    }
};

} // namespace

RAView::RAView(CProject& project, const ResourceAnalysisInfo& analysis,
               const LiveWindowOptions<RAViewSettings>& options)
    : LiveView(WindowKind::ResourceAnalysis, project, options.headlines, text::ResourceMonitor,
               text::ResourceAnalyzerTopic),
      m_chart(analysis), m_settings(options.settings)
{
    AddCommands();
}

void RAView::AddCommands()
{
    const auto stepBy = [this](int steps) {
        return [this, steps] { SetPeriod(StepRange(m_chart.analysis.range, m_chart.period.range.first, steps)); };
    };
    Handle(Configure, [this] { OnConfigure(); });
    Handle(SetStartTime, [this] { OnSetStartTime(); });
    Handle(Earlier, stepBy(-1));
    Handle(Later, stepBy(1));
    Handle(Now, [this] { SetPeriod(GetProjectClock(m_project)); });
    Handle(
        AutomaticUpdate, [this] { m_settings.automaticUpdate = !m_settings.automaticUpdate; },
        [this] { return m_settings.automaticUpdate; });
    HandleLock(LockWindow, [this] { m_settings.locked = !m_settings.locked; });
    HandleHeadlines(EditHeadlines);
    Handle(Print, [this] { OnPrint(); });
    Commands().optionsMenu = {{Configure, "&Configuration"},
                              MenuItem::Separator(),
                              {SetStartTime, "&Set start time"},
                              {Earlier, "Time earlier"},
                              {Later, "Time later"},
                              {Now, "Time now"},
                              {AutomaticUpdate, "Automatic update"},
                              MenuItem::Separator(),
                              {LockWindow, "Lock window"},
                              {EditHeadlines, "Headlines..."},
                              MenuItem::Separator(),
                              {Print, "&Print"},
                              {Cmd::Help, "&Help"}};
}

RAViewSettings RAView::CurrentSettings() const
{
    return {m_chart.analysis.name, m_chart.period.range.first, m_settings.automaticUpdate, m_settings.locked};
}

void RAView::OnInitialUpdate()
{
    LiveView::OnInitialUpdate();
    const TimeValue time = m_settings.time.value_or(RecordedRange(m_project, true).last);
    SetPeriod(time != 0 ? time : GetProjectClock(m_project));
}

bool RAView::HasViewRight() const
{
    return CheckUserRight(Right::ResourceMonitor, &m_project);
}

FrameTitle RAView::StandardTitle() const
{
    return {.windowKind = text::ResourceMonitor};
}

bool RAView::Shows(const ResourceAnalysisInfo& analysis)
{
    FollowAnalysis();
    return m_chart.analysis.state == analysis.state;
}

void RAView::ShowComputed(const RAPeriod& period, const QStringList& keys)
{
    m_chart.period = period;
    m_chart.keys = keys;
    update();
}

void RAView::FollowAnalysis()
{
    if (const ResourceAnalysisInfo* analysis = FindAnalysis(m_project, m_chart.analysis))
        m_chart.analysis = *analysis;
}

void RAView::SetPeriod(TimeValue time)
{
    FollowAnalysis();
    if (m_computing || m_chart.analysis.state->busy)
        return;
    const QScopedValueRollback computing(m_computing, true);
    m_chart.SetPeriod(m_project, time, RAComputation::WithProgress);
    update();
}

void RAView::Reload()
{
    SetPeriod(m_chart.period.range.first);
}

void RAView::OnUpdate(Flags<ProjectViewHint> hints)
{
    LiveView::OnUpdate(hints);
    // Not at once: whoever has changed the data may still hold it.
    if (hints.HasAny({ProjectViewHint::DataChanged, ProjectViewHint::RecordedDataChanged}))
        PostToGuiThread(*this, [this] { RunBusy([this] { Reload(); }); });
}

void RAView::OnDraw(QPainter& painter)
{
    FollowAnalysis();
    m_chart.Draw(painter, Rect::FromQRect(DrawInfoBar(painter, rect())));
}

void RAView::mouseDoubleClickEvent(QMouseEvent* event)
{
    if (!IsBlocked() && m_chart.AxisBand().ToQRect().contains(event->pos()))
        RunBusy([this] { OnConfigure(); });
    LiveView::mouseDoubleClickEvent(event);
}

void RAView::OnConfigure()
{
    FollowAnalysis();
    RADisplaySettings display = m_chart.analysis.display;
    if (!EditRADisplaySettings(display))
        return;
    if (ResourceAnalysisInfo* analysis = FindAnalysis(m_project, m_chart.analysis);
        analysis && !m_project.document.closing) {
        analysis->display = display;
        SaveConfiguration(m_project);
    }
}

void RAView::OnSetStartTime()
{
    const RARange kind = m_chart.analysis.range;
    TimeDialogOptions options{.flags = TimeDialogFlag::SinglePoint};
    options.flags.Assign(TimeDialogFlag::DateOnly, kind != RARange::Week && kind != RARange::Hour);
    if (TimeRange range = RecordedRange(m_project, true); RunTimeDialog(range.first, range.last, options))
        SetPeriod(range.first);
}

void RAView::OnPrint()
{
    if (GetLayoutSelection(m_layout,
                           {.project = &m_project, .slot = PrintLayoutSlot::ResourceAnalysis, .singleFrameOnly = true}))
        PrintRAChart(m_project, m_chart, m_layout.get());
}

std::unique_ptr<MDIFrame> MakeRAFrame(const WindowRequest& request)
{
    const auto* options = std::any_cast<LiveWindowOptions<RAViewSettings>>(&request.parameters);
    if (!request.project || !options)
        return nullptr;
    CProject& project = *request.project;
    const std::optional<int> index = options->settings.index;
    const ResourceAnalysisInfo* analysis =
        index ? &project.settings.analyses.at(*index) : FindAnalysis(project, options->settings.name);
    if (!analysis)
        return nullptr;
    const bool isBatch = project.settings.origin == ProjectOrigin::BatchFile;
    auto frame = std::make_unique<RAFrame>(std::make_unique<RAView>(project, *analysis, *options),
                                           LoadIcon(isBatch ? Icon::Database : Icon::Bars));
    frame->resize(TheMDIClient() ? DefaultSize.boundedTo(TheMDIClient()->viewport()->size()) : DefaultSize);
    return project.document.closing ? nullptr : std::move(frame);
}

MDIFrame* OpenRAWindow(CProject& project, const RAViewSettings& settings)
{
    LiveWindowOptions<RAViewSettings> options{settings};
    options.headlines.infoBar.font.height = HeadlineHeight;
    return OpenProjectWindow(project, WindowKind::ResourceAnalysis, WindowReuse::AlwaysNew, options);
}

bool PrintRAChart(CProject& project, const RAChart& chart, const PageLayout* layout, std::optional<QString> printer,
                  std::optional<QString> printId)
{
    SetPrintRange(project, chart.period.range);
    PrintScope scope = MakePrintScope(&project, chart.period.range);
    scope.printId = printId.value_or(scope.printId);
    RAChartPage page(chart);
    return PrintDocument({.name = StampedDocumentName("ZELK RA"), .layout = layout, .printer = std::move(printer)},
                         page, scope);
}
