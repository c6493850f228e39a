#include "features/alarms/ui/logs/admin_log_view.h"

#include "common/time/time_text.h"
#include "engine/settings/startup/last_settings.h"
#include "features/alarms/ui/logs/texts.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/style/icons.h"
#include "workbench/windows/texts.h"

namespace {

constexpr int TimeWidth = 120;

} // namespace

AdminLogView::AdminLogView(std::vector<AdminLogInfo> entries)
    : LogListView(WindowKind::None, &SortModes::adminLog, text::TopicAdminLog), m_entries(std::move(entries))
{
    const auto hasRows = [this] { return HasRows(); };
    AddCommand(
        MarkLines, {"&Mark lines...", "Mark lines", NamedIcon("edit-select-all")},
        [this] {
            Mark({m_entries.front().time, m_entries.back().time});
        },
        hasRows);
    AddCommand(
        ExportLog, {"&Export...", "Export", LoadIcon(Icon::Export)}, [this] { ExportListCtrlCsv(*this); }, hasRows);
    AddCommand(
        RemoveLog, {"&Remove file", "Remove file", LoadIcon(Icon::Delete)}, [this] { OnRemoveFile(); }, hasRows);
    // The menu is the event log's, but this log has no filter.
    DefineViewCommand(FilterLog, "Filter output", LoadIcon(Icon::Filter));
    Commands().optionsMenu.push_back({FilterLog, "&Filter..."});
    AddPrintAndHelp(PrintLog, "Print", [this] { OnFilePrint(); });
}

void AdminLogView::OnInitialUpdate()
{
    LogListView::OnInitialUpdate();
    AddTimeColumn(TimeWidth);
    AddColumn(LoadResourceText(text::EventColumn), 0);
    FillList();
    FitLastColumn();
}

void AdminLogView::OnUpdate(Flags<ProjectViewHint> hints)
{
    if (!hints.Has(ProjectViewHint::EventLogChanged))
        return;
    const QPointer<AdminLogView> alive(this);
    std::vector<AdminLogInfo> entries = ReadAdminLog();
    if (!alive)
        return;
    m_entries = std::move(entries);
    FillList();
    FitLastColumn();
}

QStringList AdminLogView::EntryCells(int entry) const
{
    return {FormatDateTime(m_entries[entry].time), m_entries[entry].text};
}

void AdminLogView::OnRemoveFile()
{
    if (Confirm(LoadResourceText(text::RemoveAdminLogQuestion)) && RemoveAdminLog())
        CloseWindow();
}
