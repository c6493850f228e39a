#include "workbench/windows/log_list_view.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/painted_loop.h"
#include "common/prompts.h"
#include "common/strings/string_helpers.h"
#include "common/system/manual.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/recorded_data.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "platform/file_system.h"
#include "toolkit/controls/window_helpers.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/style/icons.h"
#include "workbench/dialogs/dialog_helpers.h"
#include "workbench/main/docking_bars.h"
#include "workbench/texts.h"

#include <QDeadlineTimer>
#include <QHeaderView>
#include <QScrollBar>

namespace {

constexpr int TimeColumn = 0;
constexpr int CellPadding = 16;
/// How long a list is filled before other events have their turn.
constexpr std::chrono::milliseconds FillSlice{30};
constexpr int RowsPerClockCheck = 64;

} // namespace

LogListView::LogListView(WindowKind kind, int SortModes::*order, const Text& helpTopic)
    : XListView(kind), m_order(order), m_helpTopic(helpTopic)
{
    m_fillTimer.callOnTimeout([this] { AddRows(); });
}

std::unique_ptr<MDIFrame> LogListView::MakeFrame(std::unique_ptr<LogListView> view, const QString& title, QSize size)
{
    Connected<DockingBars>().HideForView();
    const std::vector<MenuItem> buttons = view->m_buttons;
    std::unique_ptr<MDIFrame> frame = FrameWithToolBar(std::make_unique<XMDIFrame>(), title, std::move(view), buttons);
    frame->setGeometry(TheMDIClient() ? RandomWindowRect(*TheMDIClient(), size) : QRect({}, size));
    return frame;
}

// Commands

void LogListView::AddButton(CommandId id, const CommandLook& look, CommandHandler handler, CommandRule rule)
{
    DefineViewCommand(id, look.toolTip, look.icon);
    m_buttons.push_back({id, look.toolTip});
    Commands().Handle(
        id, std::move(handler), rule ? std::move(rule) : [] { return CommandState(true); });
}

void LogListView::AddCommand(CommandId id, const CommandLook& look, CommandHandler handler, CommandRule rule)
{
    AddButton(id, look, std::move(handler), std::move(rule));
    Commands().optionsMenu.push_back({id, look.menuText});
}

void LogListView::AddPrintAndHelp(CommandId print, const QString& toolTip, CommandHandler handler)
{
    m_buttons.push_back(MenuItem::Separator());
    AddCommand(print, {"&Print...", toolTip, LoadIcon(Icon::Print)}, std::move(handler), [this] { return HasRows(); });
    AddCommand(Cmd::Help, {"&Help", "Help", LoadIcon(Icon::Help)}, [this] { OpenManualAtTopic(m_helpTopic.id); });
}

bool LogListView::MayExport() const
{
    return HasRows() && CheckUserRight(Right::ExportPrint, Project().get());
}

bool LogListView::MayRemoveProjectLog() const
{
    const std::shared_ptr<CProject> project = Project();
    return project && project->settings.origin != ProjectOrigin::BatchFile &&
           project->settings.origin != ProjectOrigin::ReceivedFile &&
           CheckUserRight(Right::RemoveLogFiles, project.get());
}

bool LogListView::AskFilter()
{
    const QPointer<LogListView> alive(this);
    const std::optional<QString> filter = AskFilterText();
    if (!filter || !alive)
        return false;
    m_filter = *filter;
    List().selectionModel()->clear();
    return true;
}

bool LogListView::Confirm(const QString& question)
{
    const QPointer<LogListView> alive(this);
    return AskQuestion(question) == REQ_CONFIRMED && alive && !ParentFrame()->IsClosed();
}

void LogListView::Mark(TimeRange span)
{
    MarkTimeSpan(List(), span, [this](int row) { return EntryTime(EntryOfRow(row)); });
}

void LogListView::RunPrintScript(TimeRange span, std::optional<int> printout)
{
    const std::shared_ptr<CProject> project = Project();
    if (!project)
        return;
    {
        const std::scoped_lock lock(DataFileLock());
        project->recorded.printRange = span;
    }
    Connected<ScriptHost>().CallScriptEvent(*project, ScriptEvent::BeforePrinting,
                                            {.waitForScripts = true, .argument = printout});
}

void LogListView::CloseWindow()
{
    if (MDIFrame* frame = ParentFrame(); frame && !frame->IsClosed())
        frame->ForceClose();
}

// Columns

int LogListView::ColumnWidthFor(const QString& text) const
{
    return List().fontMetrics().horizontalAdvance(text) + CellPadding;
}

void LogListView::AddColumn(const QString& heading, int width, const QString& widest)
{
    List().AddColumn(heading, std::max({width, ColumnWidthFor(heading), ColumnWidthFor(widest)}));
}

void LogListView::AddTimeColumn(int width, int times)
{
    const QString sample = QStringList(times, FormatDateTime(GetLocalTimeSeconds())).join(" - ");
    AddColumn(LoadResourceText(text::MessageTimeColumn), std::max(width, ColumnWidthFor(sample)));
}

void LogListView::FitLastColumn()
{
    m_fitsLastColumn = m_fillTimer.isActive();
    if (m_fitsLastColumn)
        return;
    const int column = List().GetColumnCount() - 1;
    QString longest = List().GetColumnHeading(column);
    for (int row = 0; row < List().GetItemCount(); ++row) {
        if (const QString& text = List().GetCellInfo(row, column)->text; text.size() > longest.size())
            longest = text;
    }
    List().horizontalHeader()->setStretchLastSection(false);
    List().setColumnWidth(column, ColumnWidthFor(longest));
    List().horizontalHeader()->setStretchLastSection(true);
}

// Rows

std::vector<int> LogListView::EntriesOfRows(const std::vector<int>& rows) const
{
    std::vector<int> entries;
    for (const int row : rows)
        entries.push_back(EntryOfRow(row));
    return entries;
}

void LogListView::FillList()
{
    if (!m_fillTimer.isActive()) {
        m_scrollPosition = List().verticalScrollBar()->value();
        m_selection = KeptSelection(List());
    }
    List().DeleteAllRowsAndData();
    ShowOrder();
    m_nextEntry = 0;
    m_fillTimer.start(0);
    AddRows();
}

void LogListView::AddRows()
{
    const QDeadlineTimer deadline(FillSlice);
    XListCtrl& list = List();
    for (; m_nextEntry < EntryCount(); ++m_nextEntry) {
        if (m_nextEntry % RowsPerClockCheck == 0 && deadline.hasExpired())
            return;
        if (m_filter.isEmpty() || MatchFilterExpression(m_filter, FilterFields(m_nextEntry)))
            list.SetRowData(list.AddRow(EntryCells(m_nextEntry)), m_nextEntry);
    }
    m_fillTimer.stop();
    if (IsNewestFirst())
        SortRows();
    m_selection.Restore(list);
    list.doItemsLayout();
    list.verticalScrollBar()->setValue(m_scrollPosition);
    if (m_fitsLastColumn)
        FitLastColumn();
    if (m_entryToShow)
        ShowEntry(*m_entryToShow);
}

void LogListView::CompleteRows()
{
    PaintedLoop loop;
    while (m_fillTimer.isActive()) {
        loop.Next();
        AddRows();
    }
}

void LogListView::ShowEntry(int entry)
{
    m_entryToShow.reset();
    if (m_fillTimer.isActive()) {
        m_entryToShow = entry;
        return;
    }
    for (int row = 0; row < List().GetItemCount(); ++row) {
        if (EntryOfRow(row) != entry)
            continue;
        List().SelectRow(row);
        // A new window has not got its size yet.
        QTimer::singleShot(
            0, this, [this, row] { List().scrollTo(List().model()->index(row, 0), QAbstractItemView::PositionAtTop); });
    }
}

bool LogListView::IsNewestFirst() const
{
    return LastSettings()->sortModes.*m_order != 0;
}

void LogListView::ShowOrder()
{
    List().SetHeaderBitmap(TimeColumn, IsNewestFirst() ? HeaderBitmap::SortDescending : HeaderBitmap::SortAscending);
}

void LogListView::SortRows()
{
    const auto key = [this](const ListRow& row) {
        return std::pair(SortKey(static_cast<int>(row.rowData)), row.rowData);
    };
    List().SortRows([key, newestFirst = IsNewestFirst()](const ListRow& first, const ListRow& second) {
        return newestFirst ? key(second) < key(first) : key(first) < key(second);
    });
}

bool LogListView::OnListColumnClick(int column)
{
    if (column == TimeColumn) {
        ChangeLastSettings([this](LastSettingsInfo& last) { last.sortModes.*m_order = !(last.sortModes.*m_order); });
        ShowOrder();
        SortRows();
    }
    return false;
}

QStringList ListLogNames(const QString& folder, const QString& pattern)
{
    QStringList names;
    if (const auto entries = platform::ListFolder(folder, pattern)) {
        for (const platform::FileStatus& entry : *entries) {
            if (!entry.isFolder)
                names.append(RemoveFileExtension(entry.name));
        }
    }
    names.sort();
    return names;
}
