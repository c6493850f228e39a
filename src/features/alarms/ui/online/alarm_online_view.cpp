#include "features/alarms/ui/online/alarm_online_view.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/numbers/number_text.h"
#include "common/system/manual.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/project/model/settings/display_settings.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/alarms/online/alarm_row_actions.h"
#include "features/alarms/ui/online/alarm_online_window.h"
#include "features/alarms/ui/online/texts.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/lists/list_marking.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/style/icons.h"

#include <QHeaderView>
#include <QMouseEvent>
#include <QPainter>
#include <QScrollBar>

#include <algorithm>
#include <set>

namespace {

constexpr int TimerMilliseconds = 100;
constexpr double ShortestRefreshPause = 2;

/// The list's pictures are these, by `AlarmStateRank`, and then the info symbol.
constexpr Qt::GlobalColor StateColors[] = {Qt::transparent, Qt::red, Qt::blue, Qt::yellow, Qt::lightGray};
constexpr int InfoBitmap = std::size(StateColors);

struct SortColumn {
    AlarmColumn column;
    AlarmSortMode arrowUp;
    AlarmSortMode arrowDown;
};

constexpr SortColumn SortColumns[] = {
    {AlarmColumn::Project, AlarmSortMode::ProjectAscending, AlarmSortMode::ProjectDescending},
    {AlarmColumn::Status, AlarmSortMode::SettledFirst, AlarmSortMode::UrgentFirst},
    {AlarmColumn::Time, AlarmSortMode::OldestFirst, AlarmSortMode::NewestFirst},
};

QPixmap StateLamp(const QColor& color)
{
    constexpr int Size = 64;
    constexpr int Margin = 10;
    constexpr int RimWidth = 4;
    constexpr int RimDarkening = 160;
    QPixmap picture(Size, Size);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(QPen(color.darker(RimDarkening), RimWidth));
    painter.setBrush(color);
    painter.drawEllipse(picture.rect().adjusted(Margin, Margin, -Margin, -Margin));
    painter.end();
    return picture;
}

template <typename Mode>
Mode StoredMode(int stored, Mode first, Mode last)
{
    return stored >= static_cast<int>(first) && stored <= static_cast<int>(last) ? static_cast<Mode>(stored) : first;
}

bool HasBatchData(const ServerAlarmList& server)
{
    return std::any_of(server.records.begin(), server.records.end(),
                       [](const AlarmMessageInfo& record) { return !record.batchName.isEmpty(); });
}

bool HaveSameTimes(const AlarmListInfo& a, const AlarmListInfo& b)
{
    return a.raiseTime == b.raiseTime && a.lastTime == b.lastTime && a.raiseCount == b.raiseCount;
}

void TraceLongestRefresh(double seconds)
{
    static double longest = 0;
    if (seconds > longest) {
        longest = seconds;
        WriteTrace(FloatToString(static_cast<float>(seconds)), "MAXTIME");
    }
}

void SwitchAlarmSoundOff()
{
    Connected<AlarmAnnouncer>().SwitchSoundOff();
    TheAuditTrail().LogAction(AuditAction::AlarmSoundSwitchedOff);
}

} // namespace

AlarmOnlineView::AlarmOnlineView() : XListView(WindowKind::AlarmOnline)
{
    const OnlineAlarmWindowState saved = LastSettings()->onlineAlarmWindow;
    m_display = StoredMode(saved.displayMode, ALARM_DISPLAY_ACTIVE, ALARM_DISPLAY_INDIVIDUAL);
    m_sort = StoredMode(saved.sortMode, AlarmSortMode::ProjectAscending, AlarmSortMode::NewestFirst);
    HandleCommands();
}

void AlarmOnlineView::HandleCommands()
{
    const auto handleDisplay = [this](CommandId id, AlarmDisplayMode display) {
        const auto show = [this, display] {
            m_display = display;
            SaveLayout();
            UpdateItems();
        };
        Commands().Handle(id, show, [this, display] { return CommandState(true, m_display == display); });
    };
    handleDisplay(ShowActive, ALARM_DISPLAY_ACTIVE);
    handleDisplay(ShowChannels, ALARM_DISPLAY_CHANNELS);
    handleDisplay(ShowIndividual, ALARM_DISPLAY_INDIVIDUAL);

    const auto handle = [this](CommandId id, std::optional<Right> right, CommandHandler handler) {
        Commands().Handle(id, std::move(handler),
                          [this, right] { return !m_rows.empty() && (!right || CheckUserRight(*right)); });
    };
    handle(AcknowledgeAll, Right::AcknowledgeAlarm, [this] { OnAcknowledgeAll(); });
    handle(RemoveSettled, Right::RemoveAlarms, [this] { OnAlarmOnlineViewRemove(); });
    handle(SoundOff, Right::AcknowledgeAlarm, SwitchAlarmSoundOff);
    handle(Export, Right::ExportPrint, [this] { ExportListCtrlCsv(*this); });
    handle(PrintList, std::nullopt, [this] {
        if (ChooseLayout(PrintLayoutSlot::EventLog, true))
            OnFilePrint();
    });
    Commands().Handle(
        Cmd::Help, [] { OpenManualAtTopic(text::TopicAlarmWindow.id); }, [] { return true; });
}

void AlarmOnlineView::OnInitialUpdate()
{
    XListView::OnInitialUpdate();
    for (const Qt::GlobalColor color : StateColors)
        List().AddBitmap(PaintedIcon(QString("alarm state %1").arg(color), [color] { return StateLamp(color); }));
    List().AddBitmap(LoadIcon(Icon::Information));
    m_columns.AddFixed(LastSettings()->onlineAlarmWindow);
    UpdateItems();

    // Stored at every change, since the program may end without closing the window first.
    connect(List().horizontalHeader(), &QHeaderView::sectionMoved, this, &AlarmOnlineView::SaveLayout);
    connect(List().horizontalHeader(), &QHeaderView::sectionResized, this, &AlarmOnlineView::SaveLayout);
    connect(&m_timer, &QTimer::timeout, this, &AlarmOnlineView::OnTimer);
    m_timer.start(TimerMilliseconds);
}

void AlarmOnlineView::resizeEvent(QResizeEvent* event)
{
    XListView::resizeEvent(event);
    SaveLayout();
}

void AlarmOnlineView::SaveLayout()
{
    if (m_refreshing)
        return;
    ChangeLastSettings([this](LastSettingsInfo& last) {
        OnlineAlarmWindowState& saved = last.onlineAlarmWindow;
        saved.displayMode = static_cast<int>(m_display);
        saved.sortMode = static_cast<int>(m_sort);
        m_columns.Store(saved);
        const MDIFrame* frame = ParentFrame();
        if (frame && !frame->isMaximized() && !frame->isMinimized())
            saved.rect = {0, 0, frame->width(), frame->height()};
    });
}

// Refresh

void AlarmOnlineView::OnTimer()
{
    const AlarmListVersion version = GetAlarmListVersion();
    const bool serversChanged = Connected<ServerAlarms>().Version() != m_serverVersion;
    // Monitored levels come and go without any change of the alarm lists.
    const bool wanted = version != m_version || serversChanged || m_display == ALARM_DISPLAY_CHANNELS;
    // A slow refresh leaves the user at least as much time as it took.
    const double pause = std::max(ShortestRefreshPause, 2 * m_lastRefreshDuration);
    const bool due = wanted && GetPerformanceSeconds() - m_lastRefreshStart >= pause;
    if (!due && GetLoginInfo() == m_user)
        return;
    const bool newAlarms = version.rebuilds != m_version.rebuilds || serversChanged;
    UpdateItems();
    if (newAlarms && !ParentFrame()->IsClosed())
        Connected<AlarmAnnouncer>().CheckNewAlarms();
}

void AlarmOnlineView::UpdateItems()
{
    if (std::exchange(m_refreshing, true))
        return;
    m_lastRefreshStart = GetPerformanceSeconds();
    Guarded("AlarmOnlineView::UpdateItems", [this] { Refresh(); });
    m_lastRefreshDuration = GetPerformanceSeconds() - m_lastRefreshStart;
    TraceLongestRefresh(m_lastRefreshDuration);
    m_refreshing = false;
}

void AlarmOnlineView::Refresh()
{
    m_version = GetAlarmListVersion();
    m_user = GetLoginInfo();
    m_serverVersion = Connected<ServerAlarms>().Version();
    const std::vector<ServerAlarmList> servers = Connected<ServerAlarms>().Lists();
    AddOptionalColumns(servers);
    ShowSortIndicator();

    std::vector<AlarmListInfo> rows = BuildAlarmRows(servers, m_display, m_sort);
    const auto isSame = [](const AlarmListInfo& a, const AlarmListInfo& b) { return a.Id() == b.Id(); };
    const bool moved = !std::equal(rows.begin(), rows.end(), m_rows.begin(), m_rows.end(), isSame);
    if (moved)
        ReplaceRows(rows);
    m_rows.swap(rows);
    FillCells();
    if (moved) {
        m_formerRows = std::move(rows);
        m_lastMove = GetPerformanceSeconds();
    }
}

void AlarmOnlineView::AddOptionalColumns(const std::vector<ServerAlarmList>& servers)
{
    const OnlineAlarmWindowState saved = LastSettings()->onlineAlarmWindow;
    if (!servers.empty())
        m_columns.AddOptional(AlarmColumn::Server, saved);
    if (Settings()->batch.managerMenu || std::any_of(servers.begin(), servers.end(), HasBatchData)) {
        m_columns.AddOptional(AlarmColumn::Unit, saved);
        m_columns.AddOptional(AlarmColumn::Batch, saved);
    }
    m_columns.AddOptional(AlarmColumn::Info, saved);
}

/// Gives the list a line for each of these rows. Selected alarms stay selected, and the scroll position stays.
void AlarmOnlineView::ReplaceRows(const std::vector<AlarmListInfo>& rows)
{
    XListCtrl& list = List();
    std::set<AlarmListInfo::Identity> selected;
    for (const int row : list.GetSelectedRows())
        selected.insert(m_rows.at(row).Id());
    list.selectionModel()->clear();

    const int count = static_cast<int>(rows.size());
    const QPoint scrolled(list.horizontalScrollBar()->value(), list.verticalScrollBar()->value());
    if (count < list.GetItemCount())
        list.DeleteAllRowsAndData();
    for (int row = list.GetItemCount(); row < count; ++row)
        list.InsertRow(row, {});
    list.doItemsLayout();
    list.horizontalScrollBar()->setValue(scrolled.x());
    list.verticalScrollBar()->setValue(scrolled.y());

    if (!selected.empty())
        SelectRowsIf(list, [&](int row) { return selected.contains(rows[row].Id()); });
}

/// The list repaints only when a text has changed.
void AlarmOnlineView::FillCells()
{
    std::array<int, OnlineAlarmWindowState::PartCount> indexes{};
    for (std::size_t column = 0; column < indexes.size(); ++column)
        indexes[column] = m_columns.IndexOf(static_cast<AlarmColumn>(column));

    XListCtrl& list = List();
    QString times;
    for (int index = 0; index < std::ssize(m_rows); ++index) {
        const AlarmListInfo& row = m_rows[index];
        if (index == 0 || !HaveSameTimes(row, m_rows[index - 1])) // the alarms of a flood share theirs
            times = AlarmTimeText(row, m_display);
        const auto setText = [&](AlarmColumn column, const QString& text) {
            list.SetCellText(index, indexes[static_cast<std::size_t>(column)], text);
        };
        const auto setBitmap = [&](AlarmColumn column, int bitmap) {
            const int place = indexes[static_cast<std::size_t>(column)];
            if (const ListCellInfo* cell = list.GetCellInfo(index, place); cell && cell->bitmapIndex != bitmap)
                list.SetCellBitmap(index, place, bitmap);
        };
        setText(AlarmColumn::Status, AlarmStateText(row.State()));
        setBitmap(AlarmColumn::Status, static_cast<int>(row.State()));
        setText(AlarmColumn::Time, times);
        setText(AlarmColumn::Server, row.serverName);
        setText(AlarmColumn::Project, row.projectName);
        setText(AlarmColumn::Channel, Format("%03d: %s", row.channelNumber, row.channelName));
        setText(AlarmColumn::Tag, row.tag);
        setText(AlarmColumn::Comment, row.comment);
        setText(AlarmColumn::Type, row.alarmName);
        setText(AlarmColumn::Unit, row.batchUnit);
        setText(AlarmColumn::Batch, row.batchName);
        setText(AlarmColumn::Message, row.message);
        setText(AlarmColumn::Limit, AlarmLimitText(row));
        setBitmap(AlarmColumn::Info, row.infoLink.isEmpty() ? ListCellInfo::NoBitmap : InfoBitmap);
    }
}

// Sorting

bool AlarmOnlineView::OnListColumnClick(int column)
{
    for (const SortColumn& sort : SortColumns) {
        if (column == m_columns.IndexOf(sort.column)) {
            m_sort = m_sort == sort.arrowUp ? sort.arrowDown : sort.arrowUp;
            SaveLayout();
            UpdateItems();
        }
    }
    return false;
}

void AlarmOnlineView::ShowSortIndicator()
{
    for (const SortColumn& sort : SortColumns) {
        if (m_sort == sort.arrowUp || m_sort == sort.arrowDown) {
            List().SetHeaderBitmap(m_columns.IndexOf(sort.column),
                                   m_sort == sort.arrowUp ? HeaderBitmap::SortAscending : HeaderBitmap::SortDescending);
        }
    }
}

// Acknowledging. While a dialog is open the rows go on changing, and the window may be closed.

void AlarmOnlineView::OnListLButtonDown(const QMouseEvent& event)
{
    Guarded("AlarmOnlineView::HandleMouseButton", [&] { HandleMouseButton(event); });
}

void AlarmOnlineView::OnListRButtonDown(const QMouseEvent& event)
{
    OnListLButtonDown(event);
}

/// Nobody reacts so fast to rows that have just moved: the click is meant for the one that was there before.
const AlarmListInfo& AlarmOnlineView::RowMeantAt(int index) const
{
    constexpr double ReactionSeconds = 0.3;
    const bool justMoved = GetPerformanceSeconds() - m_lastMove < ReactionSeconds;
    return justMoved && index < std::ssize(m_formerRows) ? m_formerRows[index] : m_rows.at(index);
}

void AlarmOnlineView::HandleMouseButton(const QMouseEvent& event)
{
    const QModelIndex cell = List().indexAt(event.position().toPoint());
    if (!cell.isValid())
        return;
    const AlarmListInfo row = RowMeantAt(cell.row());
    if (cell.column() == m_columns.IndexOf(AlarmColumn::Info) && !row.infoLink.isEmpty())
        OpenWithShell(row.infoLink);
    if (cell.column() != m_columns.IndexOf(AlarmColumn::Status) || (!row.IsRemote() && !OpenProjectOf(row)))
        return;
    if (event.button() == Qt::LeftButton && CheckUserRight(Right::AcknowledgeAlarm))
        Acknowledge(row);
    else if (event.button() == Qt::RightButton && CheckUserRight(Right::LogEvent))
        InputUserEvent(row);
}

void AlarmOnlineView::Acknowledge(const AlarmListInfo& clicked)
{
    if (clicked.ackState != AckState::Unacknowledged)
        return;
    const QPointer<AlarmOnlineView> alive(this);
    const AlarmsSoFar alarms = AlarmsSoFar::Now();
    const std::optional<QString> comment = AskToAcknowledge(clicked);
    if (!comment || !alive)
        return;

    // Where a channel level has one row, a later alarm may have taken the place of the clicked one.
    const auto found = std::find_if(m_rows.begin(), m_rows.end(), [&](const AlarmListInfo& row) {
        if (row.connection != clicked.connection || row.projectGuid != clicked.projectGuid)
            return false;
        return row.alarmId == clicked.alarmId || (m_display != ALARM_DISPLAY_INDIVIDUAL && row.level == clicked.level &&
                                                  row.channelNumber == clicked.channelNumber);
    });
    if (found != m_rows.end())
        AcknowledgeRows({*found}, *comment, alarms);
}

void AlarmOnlineView::OnAcknowledgeAll()
{
    const QPointer<AlarmOnlineView> alive(this);
    // Nobody has seen what comes from here on.
    const std::vector<AlarmListInfo> rows = m_rows;
    const AlarmsSoFar alarms = AlarmsSoFar::Now();
    if (AskQuestion(text::AcknowledgeAllQuestion) != REQ_CONFIRMED || !alive)
        return;
    const std::optional<QString> comment = AskToAcknowledgeAll(rows);
    if (!comment || !alive)
        return;
    const WaitCursor wait;
    AcknowledgeRows(rows, *comment, alarms);
}

void AlarmOnlineView::AcknowledgeRows(const std::vector<AlarmListInfo>& rows, const QString& comment,
                                      const AlarmsSoFar& soFar)
{
    const QPointer<AlarmOnlineView> alive(this);
    AcknowledgeAlarmRows(rows, m_display, comment, soFar);
    if (alive)
        UpdateItems();
    Connected<AlarmAnnouncer>().CheckNewAlarms();
}

void AlarmOnlineView::OnAlarmOnlineViewRemove()
{
    Guarded("AlarmOnlineView::OnAlarmOnlineViewRemove", [this] { RemoveSettledAlarms(m_rows); });
    UpdateItems();
}
