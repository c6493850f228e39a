#include "features/remote/server/push_pass.h"

#include "common/connector.h"
#include "common/time/clock.h"
#include "engine/acquisition/alarms/alarm_pass.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/io_lists/digital_outputs.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/project/model/channels/alarm_values.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "features/remote/server/zserv_connection_info.h"
#include "features/remote/wire/payload_reader.h"
#include "features/remote/wire/remote_records.h"

#include <bit>
#include <cmath>
#include <cstring>

namespace {

constexpr int FramesPerPass = 200;
constexpr int LeastFramesPerProject = 20;
constexpr int ScanFrameSize = 5000;
constexpr double HistoryDelaySeconds = 5;
constexpr qsizetype LongestUnacknowledgedLevels = 1000;
constexpr qsizetype MostUnacknowledgedBytes = 200;
constexpr int MostEmptyAlarmSends = 5;
/// The list changes with every scan of a project in alarm; no window shows it more often than this.
constexpr double LeastAlarmListSeconds = 0.2;
/// After that, a client that has lost the levels' states by itself gets them again.
constexpr double LevelRenewalSeconds = 10;

ProjectConnectInfo* FindWatcher(CProject& project, int clientId)
{
    const auto found = std::ranges::find(project.remote.connections, clientId, &ProjectConnectInfo::clientId);
    return found != project.remote.connections.end() ? &*found : nullptr;
}

/// A copy of the client's entry, when something is to be sent to it.
std::optional<ProjectConnectInfo> TakeDueWatcher(CProject& project, int clientId)
{
    const std::scoped_lock lock(project.remote.lock);
    ProjectConnectInfo* watcher = FindWatcher(project, clientId);
    if (watcher && watcher->stopRequest != TransferStop::No) {
        watcher->active = false;
        watcher->stopRequest = TransferStop::Seen;
    }
    if (!watcher || !watcher->active)
        return std::nullopt;
    const bool historyDue =
        watcher->initialFill && GetPerformanceSeconds() - project.remote.lastWatchStart > HistoryDelaySeconds;
    return std::exchange(watcher->dataPending, false) || historyDue ? std::optional(*watcher) : std::nullopt;
}

/// Keeps the marks that other threads have set meanwhile.
void StoreProgress(CProject& project, ProjectConnectInfo served, bool moreWaiting)
{
    const std::scoped_lock lock(project.remote.lock);
    if (ProjectConnectInfo* watcher = FindWatcher(project, served.clientId)) {
        served.dataPending = watcher->dataPending || moreWaiting;
        served.stopRequest = watcher->stopRequest;
        *watcher = served;
    }
}

std::vector<ZServAlarmInfo> AlarmInfosOf(const CProject& project)
{
    std::vector<ZServAlarmInfo> infos;
    const std::scoped_lock lock(ChannelAlarmLock());
    // Before a triggered start there is no alarm pass, which notes the levels that have been switched on.
    const bool areNoted = project.alarms.switchedOnCount == AlarmSwitch::SwitchedOnCount();
    const unsigned others = areNoted ? project.alarms.levelsInAlarm : AllLevelBits;
    for (const Channel& channel : project.channels) {
        FetchAlarmLevels(project.channels, channel.number - 1);
        ZServAlarmInfo info{.channel = channel.number};
        bool isWatched = false;
        // As the alarm pass, it leaves alone what it has found off.
        for (unsigned left = channel.run.levelsSeenOn | others; left != 0; left &= left - 1) {
            const int level = std::countr_zero(left);
            info.activeLevels |= unsigned{channel.run.levels[level].active} << level;
            if (!channel.settings.levels[level].enabled)
                continue;
            isWatched = true;
            const AlarmValue limit = GetAlarmLimitValue(project, channel, level);
            info.limits[level] = limit.value;
            info.limitStatus[level] = !limit.valid;
        }
        if (isWatched)
            infos.push_back(info);
    }
    return infos;
}

/// Bit by bit, since a limit may be no number.
bool IsSame(const ZServAlarmInfo& one, const ZServAlarmInfo& other)
{
    return std::memcmp(&one, &other, sizeof one) == 0;
}

QByteArray BytesOf(std::span<const double> numbers)
{
    ByteWriter writer;
    for (const double number : numbers)
        writer.Put(number);
    return writer.Bytes();
}

} // namespace

struct PushPass::ProjectState {
    QUuid guid;
    bool historyCleared = false;
    std::int64_t scansWritten = 0;
    std::vector<ZServAlarmInfo> levels = {};
    std::vector<double> registers = {};
};

PushedFrames PushPass::Run()
{
    const auto running = TheEngine().RunningProjects();
    for (const std::shared_ptr<CProject>& project : *running)
        ServeProject(*project, std::max<int>(LeastFramesPerProject, FramesPerPass / std::ssize(*running)) + 1);
    AddAlarmList();
    AddOutputs();
    return std::exchange(m_frames, {});
}

RemoteFrameHeader& PushPass::Add(ZClientMessage message, const QUuid& guid, const QByteArray& payload)
{
    m_bytesSinceAck += payload.size();
    m_frames.push_back({{.code = static_cast<std::uint32_t>(message), .guid = guid}, payload});
    return m_frames.back().header;
}

void PushPass::ServeProject(CProject& project, int frameBudget)
{
    std::optional<ProjectConnectInfo> watcher = TakeDueWatcher(project, m_client.id);
    if (!watcher)
        return;
    const ProjectState state = CopyState(project, *watcher);
    if (state.historyCleared) {
        Add(ZCLIENT_MSG_RESET_HISTORY, state.guid);
        m_sentLevels.erase(state.guid);
    }
    const QString dataFile = project.files.onlineDataFile;
    if (state.scansWritten > 0 && (state.historyCleared || watcher->dataFile != dataFile)) {
        Add(ZCLIENT_MSG_START_TIME, state.guid, BytesOf(std::array{project.run.startTime.load()}));
        Add(ZCLIENT_MSG_FILE_CHANGED, state.guid, WireText(dataFile));
        watcher->dataFile = dataFile;
    }
    AddScans(state, *watcher, frameBudget);
    StoreProgress(project, *watcher, watcher->nextScan < state.scansWritten);
    if (const QByteArray data = Connected<PluginHooks>().DataToClient(project).value_or(QByteArray()); !data.isEmpty())
        Add(ZCLIENT_MSG_CUSTOM_DATA, state.guid, data);
}

PushPass::ProjectState PushPass::CopyState(const CProject& project, ProjectConnectInfo& watcher)
{
    const std::scoped_lock lock(project.history.lock);
    const ScanHistoryBuffer& ring = project.history.rings[ScanHistory::ShortTerm];
    ProjectState state{.guid = project.settings.guid, .scansWritten = ring.scansWritten};
    if (const int seen = std::exchange(watcher.historyGeneration, ring.generation); seen != ring.generation) {
        state.historyCleared = seen >= 0;
        watcher.nextScan = 0;
        watcher.dataFile.clear();
    }
    const int most = std::min(m_client.maxScansPerPass.load(), ring.capacity);
    watcher.nextScan = std::max(watcher.nextScan, ring.scansWritten - most);
    HistoryCursor cursor{ring.generation, watcher.nextScan};
    CopyScansSince(project, ScanHistory::ShortTerm, cursor, m_scans);

    state.levels = AlarmInfosOf(project);
    const std::scoped_lock mathLock(project.math.lock);
    state.registers = project.math.running.registers;
    return state;
}

void PushPass::AddScans(const ProjectState& state, ProjectConnectInfo& watcher, int frameBudget)
{
    const int recordLength = ScanHeadSize + ValueSlotSize * m_scans.channelCount;
    const int recordsPerFrame = std::max((ScanFrameSize - FrameHeaderSize) / recordLength, 1);
    const int interval = m_client.updateInterval;
    bool statesSent = false;
    int scan = 0;
    for (int frames = 0; scan < m_scans.Count() && frames < frameBudget;) {
        const bool thinned = interval > 0 && !watcher.initialFill;
        if (thinned && std::abs(m_scans.times[scan] - watcher.lastSentTime) < interval) {
            ++scan;
            continue;
        }
        if (watcher.initialFill && watcher.nextScan + scan + 1 >= state.scansWritten) {
            Add(ZCLIENT_MSG_FIRST_DATA_DONE, state.guid);
            watcher.initialFill = false;
            m_client.outputsChanged = true;
            m_sentLevels.erase(state.guid);
        }
        // They are of this moment, whatever scan follows.
        if (!watcher.initialFill && !std::exchange(statesSent, true))
            AddStates(state);

        int count = thinned ? 1 : std::min(recordsPerFrame, m_scans.Count() - scan);
        // The last scan of the history follows the message that ends it.
        if (watcher.initialFill && count > 1)
            --count;
        AddScanFrame(state.guid, scan, count, watcher.nextScan + scan);
        scan += count;
        watcher.lastSentTime = m_scans.times[scan - 1];
        ++frames;
    }
    // Somebody has set a register, and wants to see it before the next scan.
    if (!watcher.initialFill && m_scans.Count() == 0)
        AddStates(state);
    watcher.nextScan += scan;
}

std::vector<ZServAlarmInfo> PushPass::TakeOutdatedLevels(const ProjectState& state)
{
    SentLevels& sent = m_sentLevels[state.guid];
    const double now = GetPerformanceSeconds();
    if (now - sent.time >= LevelRenewalSeconds || sent.levels.size() != state.levels.size()) {
        sent = {state.levels, now};
        return state.levels;
    }
    std::vector<ZServAlarmInfo> outdated;
    for (std::size_t index = 0; index < state.levels.size(); ++index) {
        if (!IsSame(state.levels[index], sent.levels[index]))
            outdated.push_back(sent.levels[index] = state.levels[index]);
    }
    return outdated;
}

void PushPass::AddStates(const ProjectState& state)
{
    if (const QByteArray levels = EncodeAlarmInfos(TakeOutdatedLevels(state)); !levels.isEmpty())
        Add(ZCLIENT_MSG_ALARM_STATES, state.guid, levels).code |=
            levels.size() > LongestUnacknowledgedLevels ? REMOTE_CODE_ACK_REQUESTED : 0;
    if (!state.registers.empty())
        Add(ZCLIENT_MSG_REGISTERS, state.guid, BytesOf(state.registers));
}

void PushPass::AddScanFrame(const QUuid& guid, int first, int count, std::int64_t firstNumber)
{
    const qsizetype rowSize = qsizetype{ValueSlotSize} * m_scans.channelCount;
    ByteWriter records;
    for (int scan = first; scan < first + count; ++scan) {
        records.Put(m_scans.flags[scan]);
        records.Put(m_scans.times[scan]);
        records.PutBytes({m_scans.values.data() + scan * rowSize, rowSize});
    }
    RemoteFrameHeader& header = Add(ZCLIENT_MSG_SCANS, guid, records.Bytes());
    header.p5 = count;
    header.p6 = static_cast<std::int32_t>(firstNumber);
    if (m_bytesSinceAck > MostUnacknowledgedBytes) {
        header.code |= REMOTE_CODE_ACK_REQUESTED;
        m_bytesSinceAck = 0;
    }
}

void PushPass::AddAlarmList()
{
    const double now = GetPerformanceSeconds();
    if (!m_client.alarmTransmission || now - m_lastAlarmSendTime < LeastAlarmListSeconds ||
        !m_client.alarmListChanged.exchange(false))
        return;
    const std::vector<AlarmMessageInfo> alarms = GetAlarmMessageList();
    if (!alarms.empty() && now - m_lastAlarmSendTime < m_client.updateInterval) {
        m_client.alarmListChanged = true;
        return;
    }
    if (alarms.empty() && m_emptyAlarmSends >= MostEmptyAlarmSends)
        return;
    m_lastAlarmSendTime = now;
    m_emptyAlarmSends = alarms.empty() ? m_emptyAlarmSends + 1 : 0;
    RemoteFrameHeader& header = Add(ZCLIENT_MSG_ALARM_LIST, {}, EncodeAlarmList(alarms));
    header.magic = REMOTE_FRAME_MAGIC_EXTENDED;
    header.code |= REMOTE_CODE_ACK_REQUESTED;
}

void PushPass::AddOutputs()
{
    const double now = GetPerformanceSeconds();
    if (now - m_lastOutputSendTime < std::max(m_client.updateInterval.load(), 1) ||
        !m_client.outputsChanged.exchange(false))
        return;
    m_lastOutputSendTime = now;
    const BitBuffer states = DigitalOutputStates();
    if (m_lastOutputStates.size() != states.size())
        m_lastOutputStates.assign(states.size(), 0);
    if (std::exchange(m_lastOutputStates, states) == states)
        return;
    QString names;
    for (const DigitalOutputInfo& output : DigitalOutputList())
        names += output.name + u'\n';
    const QByteArray text = WireText(names);
    RemoteFrameHeader& header = Add(ZCLIENT_MSG_OUTPUT_STATES, {}, QByteArrayView(states).toByteArray() + text);
    header.p5 = static_cast<std::int32_t>(states.size());
    header.p6 = static_cast<std::int32_t>(text.size());
}
