#include "features/value_windows/ui/log/log_view.h"

#include "common/format.h"
#include "common/time/time_text.h"
#include "engine/project/model/project.h"
#include "engine/project/model/settings/display_settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/texts.h"
#include "features/value_windows/ui/log/texts.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/window_registry.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/style/icons.h"
#include "workbench/project/log_deletion.h"
#include "workbench/windows/texts.h"

#include <algorithm>

namespace {

constexpr QSize WindowSize(710, 308);
constexpr int TimeWidth = 120;
constexpr int EventWidth = 380;
constexpr int UserWidth = 100;
constexpr int ColumnsWithoutUser = 2;
/// What the print script is told.
constexpr int EventLogPrintout = 1;

std::unique_ptr<MDIFrame> OpenLogWindow(const WindowRequest& request)
{
    if (!request.project)
        return nullptr;
    const QString title = Format("%s: %s", text::EventLogTitle, request.project->Name());
    std::unique_ptr<MDIFrame> frame =
        LogListView::MakeFrame(std::make_unique<LogView>(request.project), title, WindowSize);
    if (request.project->settings.origin == ProjectOrigin::BatchFile)
        frame->setWindowIcon(LoadIcon(Icon::Database));
    return frame;
}

} // namespace

LogView::LogView(const std::shared_ptr<CProject>& project)
    : LogListView(WindowKind::EventLog, &SortModes::eventLog, text::TopicEventLog)
{
    SetProject(project);
    AddCommand(
        MarkLines, {"&Mark lines...", "Mark lines", NamedIcon("edit-select-all")},
        [this] {
            Mark({m_events.front().time, m_events.back().time});
        },
        [this] { return HasRows(); });
    AddCommand(
        ExportLog, {"&Export...", "Export logfile", LoadIcon(Icon::Export)}, [this] { ExportListCtrlCsv(*this); },
        [this] { return MayExport(); });
    AddCommand(
        RemoveLog, {"&Remove file", "Remove logfile", LoadIcon(Icon::Delete)}, [this] { OnRemoveFile(); },
        [this] { return HasRows() && MayRemoveProjectLog(); });
    AddCommand(FilterLog, {"&Filter...", "Filter output", LoadIcon(Icon::Filter)}, [this] {
        if (AskFilter())
            ShowEvents();
    });
    AddPrintAndHelp(PrintLog, "Print logfile", [this] { OnPrint(); });
}

void LogView::OnInitialUpdate()
{
    LogListView::OnInitialUpdate();
    AddTimeColumn(TimeWidth);
    AddColumn(LoadResourceText(text::EventColumn), EventWidth);
    ShowEvents();
}

void LogView::OnUpdate(Flags<ProjectViewHint> hints)
{
    if (hints.Has(ProjectViewHint::EventLogChanged))
        ShowEvents();
    else if (hints.IsEmpty())
        LogListView::OnUpdate(hints);
}

void LogView::ShowEvents()
{
    if (const std::shared_ptr<CProject> project = Project()) {
        std::scoped_lock lock(project->events.lock);
        m_events = project->events.log;
    }
    const auto hasUser = [](const EventLogInfo& event) { return !event.userName.isEmpty(); };
    if (List().GetColumnCount() == ColumnsWithoutUser && std::ranges::any_of(m_events, hasUser)) {
        AddColumn(LoadResourceText(text::UserColumn), UserWidth);
        AddColumn(LoadResourceText(text::UserIdColumn), 0);
    }
    FillList();
    FitLastColumn();
}

QStringList LogView::EntryCells(int entry) const
{
    const EventLogInfo& event = m_events[entry];
    const bool marked = event.text.startsWith(u'$') && event.text.contains(u':');
    return {FormatDateTime(event.time), event.text.mid(marked ? 1 : 0), event.userName, event.userId};
}

void LogView::OnRemoveFile()
{
    const QPointer<LogView> alive(this);
    const std::shared_ptr<CProject> project = Project();
    if (!Confirm(LoadResourceText(text::RemoveEventLogQuestion)))
        return;
    DeleteEventLog(*project);
    if (alive)
        CloseWindow();
}

void LogView::OnPrint()
{
    const QPointer<LogView> alive(this);
    if (!ChooseLayout(PrintLayoutSlot::EventLog, true))
        return;
    CompleteRows();
    if (!HasRows())
        return;
    // The events are in time order.
    const auto [first, last] = std::ranges::minmax(EntriesOfRows(List().GetSelectedOrAllRows()));
    RunPrintScript({EntryTime(first), EntryTime(last)}, EventLogPrintout);
    if (alive)
        OnFilePrint();
}

void RegisterEventLogWindow()
{
    TheWindowRegistry().Register(WindowKind::EventLog, OpenLogWindow);
}
