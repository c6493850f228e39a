#include "features/alarms/ui/history/alarm_history_view.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/number_text.h"
#include "common/texts.h"
#include "common/time/time_text.h"
#include "engine/acquisition/alarms/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/alarms/logged_channels.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/settings/display_settings.h"
#include "engine/project/model/texts.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/texts.h"
#include "features/alarms/history/history_changes.h"
#include "features/alarms/ui/history/texts.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_settings.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/style/icons.h"
#include "workbench/project/log_deletion.h"
#include "workbench/texts.h"
#include "workbench/windows/texts.h"

#include <algorithm>

namespace {

constexpr int TimeWidth = 240;
constexpr int ProjectWidth = 120;
constexpr int ProjectColumn = 1;
constexpr int UserIdCharacterWidth = 8;
constexpr qsizetype ShortestUserId = 3;
constexpr int CommentWidth = 200;
constexpr char WidestValue[] = "-1.23457e+06";
/// Those between the project and the user's ID.
constexpr std::pair<Text, int> MiddleColumns[] = {{text::Channel, 100},   {text::Tag, 100},
                                                  {text::Comment, 150},   {text::GridType, 50},
                                                  {text::AlarmLimit, 70}, {text::PeakValueColumn, 75},
                                                  {text::Message, 200},   {text::AcknowledgeColumn, 135},
                                                  {text::UserColumn, 80}};

QString EndTimeText(const AlarmHistoryListInfo& alarm)
{
    return alarm.endTime != 0 ? " - " + FormatDateTime(alarm.endTime) : QString();
}

QString AckTimeText(const AlarmHistoryListInfo& alarm)
{
    return alarm.ackTime != 0 ? FormatDateTime(alarm.ackTime) : QString();
}

QString ChannelText(const AlarmHistoryListInfo& alarm)
{
    return Format("%03d: %s", alarm.channel, alarm.channelName);
}

} // namespace

AlarmHistoryView::AlarmHistoryView(const std::shared_ptr<CProject>& project, LoadedAlarms alarms)
    : LogListView(WindowKind::AlarmHistory, &SortModes::alarmHistory,
                  project ? text::TopicAlarmLog : text::TopicGlobalAlarmLog),
      m_global(!project), m_entries(std::move(alarms.entries)), m_file(alarms.file)
{
    SetProject(project);
    AddCommands();
}

void AlarmHistoryView::AddCommands()
{
    if (m_global) {
        AddButton(LoadGlobalFile, {{}, "Load another global alarm file", LoadIcon(Icon::Open)},
                  [this] { OnLoadGlobalFile(); });
    }
    AddCommand(
        MarkSpan, {"&Mark...", "Mark", NamedIcon("edit-select-all")}, [this] { OnMark(); },
        [this] { return HasRows(); });
    AddCommand(
        Export, {"&Export...", "Export", LoadIcon(Icon::Export)}, [this] { ExportListCtrlCsv(*this); },
        [this] { return MayExport(); });
    AddCommand(
        RemoveAlarmFile, {"&Remove alarm file...", "Remove alarm file", LoadIcon(Icon::Delete)},
        [this] { OnRemoveFile(); }, [this] { return MayRemoveFile(); });
    AddCommand(Filter, {"&Filter...", "Filter", LoadIcon(Icon::Filter)}, [this] {
        if (AskFilter())
            FillList();
    });
    AddCommand(
        Acknowledge, {"Acknowledge alarm", "Acknowledge alarm", NamedIcon("dialog-ok-apply")},
        [this] { OnAcknowledge(); },
        [this] {
            const AlarmHistoryListInfo* alarm = SelectedEntry();
            return Project() && alarm && alarm->ackTime == 0 &&
                   CheckUserRight(Right::AcknowledgeAlarm, Project().get());
        });
    AddCommand(
        ChangeComment, {"Change comment...", "Change comment", LoadIcon(Icon::Edit)}, [this] { OnChangeComment(); },
        [this] {
            const AlarmHistoryListInfo* alarm = SelectedEntry();
            return Project() && alarm && alarm->ackTime != 0;
        });
    AddPrintAndHelp(PrintList, "Print", [this] { OnPrint(); });
}

void AlarmHistoryView::OnInitialUpdate()
{
    LogListView::OnInitialUpdate();
    ShowEntries();
}

std::optional<ViewSettings> AlarmHistoryView::LayoutSettings() const
{
    return m_global ? std::nullopt : std::optional<ViewSettings>(std::in_place);
}

void AlarmHistoryView::OnUpdate(Flags<ProjectViewHint> hints)
{
    if (hints.Has(ProjectViewHint::RightsChanged))
        setEnabled(CheckUserRight(Right::LogFiles, Project().get()));
}

// Rows

void AlarmHistoryView::ShowEntries()
{
    m_showsProjects = std::ranges::any_of(m_entries, [](const auto& alarm) { return !alarm.project.isEmpty(); });
    qsizetype longestId = ShortestUserId;
    QString longestUnit;
    for (const AlarmHistoryListInfo& alarm : m_entries) {
        longestId = std::max(longestId, alarm.ackUserId.size());
        if (alarm.unit.size() > longestUnit.size())
            longestUnit = alarm.unit;
    }

    List().DeleteAllColumns();
    AddTimeColumn(TimeWidth, 2);
    if (m_showsProjects)
        AddColumn(LoadResourceText(text::Project), ProjectWidth);
    for (const auto& [heading, width] : MiddleColumns) {
        // A number that lacks a part of its exponent would be read as another one.
        const bool showsValues = heading.id == text::AlarmLimit.id || heading.id == text::PeakValueColumn.id;
        AddColumn(LoadResourceText(heading), width, showsValues ? WidestValue + longestUnit : QString());
    }
    AddColumn("ID", static_cast<int>(longestId) * UserIdCharacterWidth);
    AddColumn(LoadResourceText(text::GridPlainText), CommentWidth);
    FillList();
}

QStringList AlarmHistoryView::EntryCells(int entry) const
{
    const AlarmHistoryListInfo& alarm = m_entries[entry];
    QStringList cells = {FormatDateTime(alarm.startTime) + EndTimeText(alarm),
                         ChannelText(alarm),
                         alarm.tag,
                         alarm.channelComment,
                         alarm.alarmName,
                         alarm.hasLimitValue ? FloatToString(alarm.limitValue) + alarm.unit : QString(),
                         alarm.peakValue < NO_PEAK_VALUE ? FloatToString(alarm.peakValue) + alarm.unit : QString(),
                         alarm.message,
                         AckTimeText(alarm),
                         alarm.ackUser,
                         alarm.ackUserId,
                         alarm.comment};
    if (m_showsProjects)
        cells.insert(ProjectColumn, alarm.project);
    return cells;
}

/// The name is logged with blanks behind it, which nobody would type.
QStringList AlarmHistoryView::FilterFields(int entry) const
{
    const AlarmHistoryListInfo& alarm = m_entries[entry];
    return {FormatDateTime(alarm.startTime),
            EndTimeText(alarm),
            alarm.project,
            ChannelText(alarm),
            alarm.tag,
            alarm.channelComment,
            alarm.alarmName.trimmed(),
            alarm.message,
            AckTimeText(alarm),
            alarm.ackUser,
            alarm.ackUserId,
            alarm.comment};
}

const AlarmHistoryListInfo* AlarmHistoryView::SelectedEntry() const
{
    const int row = List().GetFirstSelectedRow();
    return row < 0 ? nullptr : &m_entries[EntryOfRow(row)];
}

void AlarmHistoryView::ScrollToTime(TimeValue time)
{
    const auto later = std::ranges::find_if(m_entries, [time](const auto& alarm) { return alarm.startTime >= time; });
    ShowEntry(std::max(0, static_cast<int>(later - m_entries.begin()) - 1));
}

// Commands. While a dialog is open, the window may be closed.

void AlarmHistoryView::OnMark()
{
    TimeRange span{m_entries.front().startTime, 0};
    for (const AlarmHistoryListInfo& alarm : m_entries)
        span = {std::min(span.first, alarm.startTime), std::max({span.last, alarm.startTime, alarm.endTime})};
    Mark(span);
}

void AlarmHistoryView::OnAcknowledge()
{
    const QPointer<AlarmHistoryView> alive(this);
    const std::shared_ptr<CProject> project = Project();
    const ProjectUse use(*project);
    const std::vector<int> chosen = EntriesOfRows(List().GetSelectedRows());
    std::optional<QString> comment = QString();
    if (Settings()->alarms.commentOnAcknowledge) {
        const AlarmHistoryListInfo& first = m_entries[chosen.front()];
        comment = AskHistoryComment(*project, chosen.size() == 1 ? first.channelComment + '\n' + first.tag : QString());
    }
    if (!comment || !alive || ParentFrame()->IsClosed())
        return;
    AcknowledgeHistoryEntries(*project, m_entries, chosen, *comment);
    if (alive)
        FillList();
}

void AlarmHistoryView::OnChangeComment()
{
    const QPointer<AlarmHistoryView> alive(this);
    const std::shared_ptr<CProject> project = Project();
    const ProjectUse use(*project);
    const int entry = EntryOfRow(List().GetFirstSelectedRow());
    const AlarmHistoryListInfo alarm = m_entries[entry];
    if (!FindAlarmChannel(*project, alarm))
        return;
    const std::optional<QString> comment = AskHistoryComment(*project);
    if (!comment || !alive || ParentFrame()->IsClosed())
        return;
    if (!ChangeEntryComment(*project, alarm, *comment)) {
        ServiceMessage(text::OperationFailed);
    } else if (alive) {
        m_entries[entry].comment = *comment;
        FillList();
    }
}

void AlarmHistoryView::OnPrint()
{
    const QPointer<AlarmHistoryView> alive(this);
    if (!ChooseLayout(PrintLayoutSlot::AlarmHistory, false))
        return;
    const std::vector<int> printed = EntriesOfRows(List().GetSelectedOrAllRows());
    TimeRange span{EntryTime(printed.front()), 0};
    // The layout may have room for more about the same channels.
    std::set<int> channels;
    std::optional<LoggedChannels> present;
    if (const std::shared_ptr<CProject> project = Project())
        present.emplace(*project);
    for (const int entry : printed) {
        const AlarmHistoryListInfo& alarm = m_entries[entry];
        span = {std::min(span.first, alarm.startTime), std::max(span.last, alarm.endTime)};
        channels.insert(present ? present->NumberNow(alarm) : alarm.channel);
    }
    if (span.last == 0)
        span.last = span.first;
    RunPrintScript(span, std::nullopt);
    if (!alive)
        return;
    printOptions.range = span;
    printOptions.channels.assign(channels.begin(), channels.end());
    OnFilePrint();
}

bool AlarmHistoryView::MayRemoveFile() const
{
    return !m_entries.empty() && (m_global ? CheckUserRight(Right::RemoveGlobalAlarmFile) : MayRemoveProjectLog());
}

void AlarmHistoryView::OnRemoveFile()
{
    if (const std::shared_ptr<CProject> project = Project()) {
        if (Confirm(LoadResourceText(text::RemoveAlarmLogQuestion)))
            DeleteAlarmHistory(*project);
    } else if (Confirm(Format(text::RemoveGlobalAlarmFileQuestion, GetFileBaseName(m_file))) &&
               RemoveFile(m_file, ErrorMode::Show) == FILE_OK) {
        TheAuditTrail().LogAction(AuditAction::GlobalAlarmFileDeleted);
        CloseWindow();
    }
}

void AlarmHistoryView::OnLoadGlobalFile()
{
    const QPointer<AlarmHistoryView> alive(this);
    std::optional<LoadedAlarms> alarms = LoadGlobalAlarms(true);
    if (!alarms || !alive)
        return;
    m_entries = std::move(alarms->entries);
    m_file = alarms->file;
    ParentFrame()->setWindowTitle(alarms->title);
    ShowEntries();
}
