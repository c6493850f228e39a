#include "engine/acquisition/alarms/online_alarms.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "engine/acquisition/alarms/alarm_backup.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/alarms/current_alarms.h"
#include "engine/project/model/channels/alarm_names.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/scan_history.h"

#include <bit>

namespace {

constexpr int MaxNameLength = 260;
constexpr int MaxMessageLength = 50;
constexpr int MaxBatchUnitLength = 100;
constexpr int MaxInfoLinkLength = 262;

/// The rows of one project. They are brought up to date in place, so that a scan neither allocates nor formats.
struct ProjectRows {
    std::vector<AlarmMessageInfo> rows;
    QString path;
    QString name; ///< made from `path`
};

struct OnlineList {
    std::mutex lock; ///< the online-alarm lock; nothing else is taken under it but the running list's
    std::map<const CProject*, ProjectRows> projects;
    std::atomic<std::uint64_t> changes = 0;
    std::atomic<std::uint64_t> rebuilds = 0;
    std::atomic<bool> rebuildAwaited = false;
};

OnlineList& TheOnlineList()
{
    static OnlineList list;
    return list;
}

class RowUpdater {
public:
    RowUpdater(CProject& project, ProjectRows& rows) : m_project(project), m_rows(rows) {}

    /// Tells whether anything changed.
    bool Run();

private:
    void Update(AlarmMessageInfo& row, const ChannelAlarmInfo& alarm, const Channel& channel);
    void UpdateValues(AlarmMessageInfo& row, const ChannelAlarmInfo& alarm, const Channel& channel);
    void UpdateTexts(AlarmMessageInfo& row, const Channel& channel);

    template <typename Value>
    void Set(Value& field, const Value& value)
    {
        m_changed |= field != value;
        field = value;
    }
    /// By its bits, so that a value that is no number does not count as a change each time.
    void Set(float& field, float value)
    {
        m_changed |= std::bit_cast<std::uint32_t>(field) != std::bit_cast<std::uint32_t>(value);
        field = value;
    }
    void SetText(QString& field, const QString& text, int maxLength)
    {
        if (field == QStringView(text).left(std::min<qsizetype>(maxLength, text.size())))
            return;
        field = text.left(maxLength);
        m_changed = true;
    }

    CProject& m_project;
    ProjectRows& m_rows;
    QString m_batchUnit;
    QString m_batchName;
    bool m_changed = false;
};

bool RowUpdater::Run()
{
    if (const QString path = m_project.files.path; path != m_rows.path) {
        m_rows.path = path;
        m_rows.name = GetFileBaseName(path);
    }
    if (m_project.batch.linked) {
        m_batchUnit = Format("(%d) %s", m_project.batch.unitIndex + 1, m_project.batch.unitName);
        m_batchName = m_project.batch.batchName;
    }

    std::vector<AlarmMessageInfo>& rows = m_rows.rows;
    AlarmChannelFinder channels(m_project);
    std::size_t count = 0;
    for (ChannelAlarmInfo& alarm : m_project.alarms.current) {
        const Channel* channel = channels.Find(alarm);
        if (!channel || alarm.state == AckState::None || alarm.cameTime == 0)
            continue;
        int actionIndex = 0;
        const QString* message = FindAlarmMessageText(m_project, *channel, alarm.level, &actionIndex);
        if (!message)
            continue;
        AlarmMessageInfo& row = count < rows.size() ? rows[count] : rows.emplace_back();
        ++count;
        Set(row.actionIndex, actionIndex);
        SetText(row.message, *message, MaxMessageLength);
        Update(row, alarm, *channel);
    }
    m_changed |= count != rows.size();
    rows.resize(count);
    return m_changed;
}

void RowUpdater::Update(AlarmMessageInfo& row, const ChannelAlarmInfo& alarm, const Channel& channel)
{
    const AlarmLevelSettings& settings = channel.settings.levels[alarm.level];
    if (row.alarmId != alarm.alarmId || row.type != settings.type || row.active != alarm.active) {
        row.project = m_project.weak_from_this();
        row.alarmName = FormatAlarmName(channel, alarm.level);
        if (alarm.gapFilled)
            row.alarmName += QLatin1String(GapFilledSuffix);
    }
    Set(row.alarmId, alarm.alarmId);
    Set(row.projectGuid, m_project.settings.guid);
    Set(row.channelNumber, channel.number);
    Set(row.level, alarm.level);
    Set(row.type, settings.type);
    Set(row.levelFlags, settings.flags.Load());
    Set(row.alarmGroups, settings.alarmGroups);
    Set(row.active, alarm.active);
    Set(row.ackState, alarm.state);
    Set(row.raiseTime, alarm.cameTime);
    Set(row.lastTime, alarm.wentTime);
    UpdateValues(row, alarm, channel);
    UpdateTexts(row, channel);
}

void RowUpdater::UpdateValues(AlarmMessageInfo& row, const ChannelAlarmInfo& alarm, const Channel& channel)
{
    const AlarmLevelState& state = channel.run.levels[alarm.level];
    const bool hasLimit = row.type != ALARM_TYPE_ND && row.type != ALARM_TYPE_ERR && row.type != ALARM_TYPE_DEVERR;
    const AlarmValue limit = hasLimit ? GetAlarmLimitValue(m_project, channel, alarm.level) : AlarmValue{};
    Set(row.raiseCount, state.alarmId == alarm.alarmId ? state.raiseCount : 1);
    Set(row.valueStatus, channel.run.current.Status());
    Set(row.currentValue, channel.run.current.value);
    Set(row.peakValue, alarm.extremeValue);
    Set(row.limit, limit.valid ? limit.value : ValueNotSet);
    Set(row.decimals, channel.settings.decimals);
    Set(row.formatFlags, GetFormatFlags(channel));
}

void RowUpdater::UpdateTexts(AlarmMessageInfo& row, const Channel& channel)
{
    SetText(row.projectName, m_rows.name, MaxNameLength);
    SetText(row.channelName, channel.settings.inputName, MaxInputNameLength);
    SetText(row.tag, channel.settings.tag, MaxTagLength);
    SetText(row.comment, channel.settings.comment, MaxCommentLength);
    SetText(row.batchUnit, m_batchUnit, MaxBatchUnitLength);
    SetText(row.batchName, m_batchName, MaxNameLength);
    SetText(row.infoLink, channel.settings.levels[row.level].infolinkPath, MaxInfoLinkLength);
}

bool HasCurrentAlarms(const CProject& project)
{
    std::scoped_lock lock(ChannelAlarmLock());
    return !project.alarms.current.empty();
}

bool UpdateProjectRows(OnlineList& list, CProject& project)
{
    if (!project.alarms.shownOnline || !HasCurrentAlarms(project)) {
        std::scoped_lock listLock(list.lock);
        const auto removed = list.projects.extract(&project);
        return removed && !removed.mapped().rows.empty();
    }
    std::scoped_lock historyLock(project.history.lock);
    std::scoped_lock alarmLock(ChannelAlarmLock());
    std::scoped_lock listLock(list.lock);
    return RowUpdater(project, list.projects[&project]).Run();
}

/// Under the list's lock. Tells whether rows went.
bool DropStoppedProjects(OnlineList& list, const RunningProjectList& running)
{
    std::size_t listed = 0;
    for (const std::shared_ptr<CProject>& project : running)
        listed += list.projects.count(project.get());
    if (listed == list.projects.size())
        return false;
    std::erase_if(list.projects, [&](const auto& entry) {
        return std::none_of(running.begin(), running.end(),
                            [&](const std::shared_ptr<CProject>& project) { return project.get() == entry.first; });
    });
    return true;
}

} // namespace

int UpdateAlarmMessageList()
{
    OnlineList& list = TheOnlineList();
    const bool hasNewAlarms = list.rebuildAwaited.exchange(false);
    bool changed = false;
    std::shared_ptr<const RunningProjectList> running = TheEngine().RunningProjects();
    for (const std::shared_ptr<CProject>& project : *running)
        changed |= Guarded("ZEL::UpdateAlarmMessageList", [&] { return UpdateProjectRows(list, *project); });

    std::unique_lock lock(list.lock);
    // A project may have stopped meanwhile, and no scan may follow that would take its rows away.
    const std::shared_ptr<const RunningProjectList> runningNow = TheEngine().RunningProjects();
    changed |= DropStoppedProjects(list, *runningNow);
    std::size_t count = 0;
    for (const auto& [project, part] : list.projects)
        count += part.rows.size();
    lock.unlock();

    if (changed)
        MarkAlarmListChanged();
    if (hasNewAlarms)
        RequestAlarmListRebuild();
    return static_cast<int>(count);
}

std::vector<AlarmMessageInfo> GetAlarmMessageList()
{
    OnlineList& list = TheOnlineList();
    const std::shared_ptr<const RunningProjectList> running = TheEngine().RunningProjects();
    std::vector<AlarmMessageInfo> rows;
    std::scoped_lock lock(list.lock);
    for (const std::shared_ptr<CProject>& project : *running) {
        if (const auto found = list.projects.find(project.get()); found != list.projects.end())
            rows.insert(rows.end(), found->second.rows.begin(), found->second.rows.end());
    }
    return rows;
}

AlarmListVersion GetAlarmListVersion()
{
    return {TheOnlineList().changes, TheOnlineList().rebuilds};
}

void MarkAlarmListChanged()
{
    ++TheOnlineList().changes;
    Connected<RemoteServer>().MarkAlarmListChanged();
}

void RequestAlarmListRebuild()
{
    ++TheOnlineList().rebuilds;
}

void RequestAlarmListRebuildWithUpdate()
{
    TheOnlineList().rebuildAwaited = true;
}

void NoteAlarmStateChange(bool backupDue)
{
    RequestAlarmListRebuild();
    if (backupDue)
        MarkAlarmBackupDue();
}
