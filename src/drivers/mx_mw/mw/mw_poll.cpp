#include "drivers/mx_mw/mw/mw_poll.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/driver_with_settings.h"
#include "drivers/mx_mw/mw/mw_acquisition.h"
#include "drivers/mx_mw/mw/mw_unit.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/connection/device_connection.h"
#include "platform/clock.h"

#include <cmath>

namespace {

constexpr double RecoveryPause = 5;
constexpr double SlowestFastInterval = 0.1;
/// How long a poll waits for records that the unit has yet to store.
constexpr double RecordWait = 0.5;
constexpr double FastRecordWait = 0.1;
constexpr double RecordPause = 0.002;
/// A fast poll gives what was asked for and leaves the rest to the next, unless it has fallen behind by so much.
constexpr double MostBacklog = 1;
constexpr double IdleSeconds = 300;
constexpr int MostFailedFills = 3;
constexpr double MillisecondsInSecond = 1000;

QByteArray RangeRequest(const MWScanGroup& group)
{
    return FormatBytes("FF 1,%d\r\n", group.number);
}

QByteArray RecordsRequest(const MWScanGroup& group, std::int64_t first, int count)
{
    return FormatBytes("FF 0,%d,%s,%s,%I64d,%I64d,%d\r\n", group.number, group.firstChannel, group.lastChannel, first,
                       first + count - 1, count);
}

void Store(const MWValue& value, ScanRecord record, std::span<std::uint16_t> alarmWords)
{
    SetScanValue(record, value.place, value.status, value.value);
    if (value.place < std::ssize(alarmWords))
        alarmWords[value.place] = value.alarms;
}

/// Waits for the answer.
std::optional<MWRecordRange> ReadRange(int index, const MWScanGroup& group)
{
    FlushDeviceInput(index);
    StringToDevice(index, RangeRequest(group));
    const std::optional<QByteArray> block = ReadRecorderBlock(index, MWRecordRange::ReplySize);
    return block ? std::optional(MWRecordRange::Parse(*block)) : std::nullopt;
}

} // namespace

MWPoll::MWPoll(const DriverCall& call)
    : SteppedPoll(
          {.timeoutRestarts = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true}),
      m_groups(DriverWithSettings<MWDeviceConfig>::SettingsOf(call.own), call.device.channelInfo),
      m_isFast(m_groups.groups.front().interval < SlowestFastInterval), m_positions(m_groups.groups.size()),
      m_lastAccess(GetPerformanceSeconds())
{
}

// The requests: the range of records of each group, and then the latest values or the records of each group.

void MWPoll::BeginScan(const DeviceInterfaceData& device)
{
    m_stage = Stage::Ranges;
    m_group = 0;
    m_scans = 0;
    m_begin = GetPerformanceSeconds();
    m_span = device.catchUpSpan;
    // A device that runs by itself may have no project.
    if (m_isFast && device.autoRun.autoRunMode == AutoRunMode::Off)
        m_span = std::max(m_span, device.sampleInterval.load());
    for (Position& position : m_positions)
        position.count = 0;
}

SteppedPoll::Request MWPoll::MakeRequest(const DriverCall& call, int number)
{
    if (number == 0)
        BeginScan(call.device);
    m_waitsForRecords = false;
    const MWScanGroup& group = m_groups.groups[m_group];
    if (m_stage == Stage::Ranges) {
        m_request = RangeRequest(group);
        m_longestReply = MWRecordRange::ReplySize;
    } else if (m_stage == Stage::Latest) {
        m_request = "FD 1,01," + m_groups.lastChannel + "\r\n";
        m_longestReply = MWLatestValuesSize(m_groups.channelCount);
    } else {
        const Position& position = m_positions[m_group];
        m_request = RecordsRequest(group, position.first, position.count);
        m_longestReply = MWStoredRecordsSize(static_cast<int>(group.places.size()), position.count);
    }
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(FromCodePage(m_request), "MW Send");
    return {m_request, static_cast<int>(m_longestReply)};
}

SteppedPoll::Reply MWPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    const RecorderBlockState state = JudgeRecorderBlock(received, m_longestReply);
    if (state != RecorderBlockState::Complete)
        return state == RecorderBlockState::Incomplete ? Reply::Incomplete : Reply::Invalid;
    const QByteArrayView block = received.first(RecorderBlockSize(received));
    if (m_stage == Stage::Ranges)
        return TakeRange(block);
    DumpDeviceBufferToFile(call.index, static_cast<int>(block.size()));
    return m_stage == Stage::Latest ? TakeLatest(call, block) : TakeRecords(call, block);
}

double MWPoll::Pause(const DriverCall&)
{
    return m_waitsForRecords ? RecordPause : 0;
}

// Which records

SteppedPoll::Reply MWPoll::TakeRange(QByteArrayView received)
{
    Position& position = m_positions[m_group];
    const MWRecordRange range = MWRecordRange::Parse(received);
    if (range.newest < position.held.newest) {
        // It was switched off or set up meanwhile, and counts anew.
        m_wasRestarted = true;
        RequestRecovery();
        return Reply::NothingNew;
    }
    position.held = range;
    if (++m_group < m_groups.groups.size())
        return Reply::Taken;
    m_group = 0;
    if (m_span > 0 && !m_groups.groups.front().places.empty())
        return AwaitRecords();
    m_stage = Stage::Latest;
    return Reply::Taken;
}

SteppedPoll::Reply MWPoll::AwaitRecords()
{
    const Position& position = m_positions.front();
    if (position.held.newest == 0)
        return Reply::Invalid;
    const int wanted = CountScansInSpan(m_span, m_groups.groups.front().interval, MostMWRecords);
    const double waited = GetPerformanceSeconds() - m_begin;
    m_waitsForRecords = position.lastRead > 0 && position.held.newest - position.lastRead < wanted &&
                        waited < (m_isFast ? FastRecordWait : RecordWait);
    if (m_waitsForRecords)
        return Reply::Taken;
    if (m_isFast && position.held.newest == position.lastRead)
        return Reply::NothingNew;
    ChooseRecords();
    m_stage = Stage::Records;
    return Reply::Taken;
}

void MWPoll::ChooseRecords()
{
    for (std::size_t group = 0; group < m_positions.size(); ++group) {
        Position& position = m_positions[group];
        const double interval = m_groups.groups[group].interval;
        // A slower group has one more, which was current when the span began.
        const std::int64_t wanted = CountScansInSpan(m_span, interval, MostMWRecords - 1) + (group > 0 ? 1 : 0);
        const std::int64_t held = position.held.newest - std::max<std::int64_t>(position.held.oldest, 1) + 1;
        position.count = static_cast<int>(std::clamp<std::int64_t>(wanted, 0, held));
        position.first = position.held.newest - position.count + 1;
        const std::int64_t unread = position.held.newest - position.lastRead;
        if (group > 0 || !m_isFast || position.lastRead == 0 || unread > wanted + MostBacklog / interval)
            continue;
        position.first = std::max(position.lastRead + 1, position.held.oldest);
        position.count =
            static_cast<int>(std::min<std::int64_t>(position.count, position.held.newest - position.first + 1));
    }
}

// What they hold

SteppedPoll::Reply MWPoll::TakeLatest(const DriverCall& call, QByteArrayView received)
{
    auto reader = MWBlockReader::LatestValues(received, m_groups, call.device.channelInfo);
    return AddRecords(call, reader) ? Reply::TakenLast : Reply::Invalid;
}

SteppedPoll::Reply MWPoll::TakeRecords(const DriverCall& call, QByteArrayView received)
{
    auto reader = MWBlockReader::StoredRecords(received, m_groups, m_groups.groups[m_group], call.device.channelInfo);
    Position& position = m_positions[m_group];
    if (reader.RecordCount() == 0 || reader.RecordCount() > position.count ||
        !(m_group == 0 ? AddRecords(call, reader) : AddSlowRecords(call, reader)))
        return Reply::Invalid;
    position.count = reader.RecordCount();
    // A slow group may have stored nothing yet.
    while (++m_group < m_groups.groups.size()) {
        if (m_positions[m_group].count > 0 && !m_groups.groups[m_group].places.empty())
            return Reply::Taken;
    }
    return Reply::TakenLast;
}

bool MWPoll::AddRecords(const DriverCall& call, MWBlockReader& reader)
{
    if (!reader)
        return false;
    for (int scan = 0; scan < reader.RecordCount(); ++scan) {
        const std::optional<TimeValue> time = reader.NextRecord();
        const std::optional<TimedRecord> record = time ? AddRecord(call, *time) : std::nullopt;
        if (!record)
            return false;
        for (int channel = 0; channel < reader.ChannelCount(); ++channel) {
            const MWValue value = reader.NextValue();
            if (value.place < 0)
                return false;
            Store(value, record->values, record->alarmWords);
        }
    }
    m_scans = reader.RecordCount();
    return true;
}

bool MWPoll::AddSlowRecords(const DriverCall& call, MWBlockReader& reader)
{
    m_slowRecords.Clear();
    if (!m_slowRecords.Add(reader))
        return false;
    for (int scan = 0; scan < m_scans; ++scan) {
        const ScanRecord record = GetScanRecord(call.own, scan);
        for (const MWValue& value : m_slowRecords.At(GetScanTime(record)))
            Store(value, record, GetScanStatusValues(call.own, scan));
    }
    return true;
}

void MWPoll::ScanDone(const DriverCall& call)
{
    for (Position& position : m_positions)
        position.lastRead = position.count > 0 ? position.first + position.count - 1 : position.held.newest;
    m_failedFills = 0;
    m_lastScan = m_lastAccess = GetPerformanceSeconds();
    // What the unit has stored since the recovery, as the project did not wait. The next poll waits for so short a job.
    if (HasMissedScans() && m_filledAt)
        StartDeviceJob(call.index,
                       [this](const DriverCall& job, const std::stop_token& stop) { return FillGap(job, stop); });
}

// After an interruption

bool MWPoll::Recover(const DriverCall& call, std::stop_token stop)
{
    m_filledAt.reset();
    MWDeviceConfig& settings = DriverWithSettings<MWDeviceConfig>::SettingsOf(call.own);
    const std::optional<bool> isAcquiring = IsMWAcquiring(call.index);
    // A setup would stop a unit that is only slow to answer, and with it the recording on its card.
    if (!isAcquiring)
        return false;
    const bool isSetUp = !std::exchange(m_wasRestarted, false) && *isAcquiring;
    if (!isSetUp && !ApplyMWAcquisitionSettings(call, settings)) {
        m_wasRestarted = true;
        return false;
    }
    // A setup that was sent meanwhile may have switched channels on or off.
    m_groups = MWScanGroups(settings, call.device.channelInfo);
    m_positions.assign(m_groups.groups.size(), {});
    std::vector<DeviceChannelInfo> channels;
    if (ListMWChannels(call, settings, channels) == DEV_STATUS_ERROR)
        return false;
    if (!KeepsChannelTable(call, channels))
        return true;
    if (call.device.interfaceType != InterfaceType::ETHERNET || !IsGapFillingAfterReconnectOn() ||
        LastDeliveryTime() <= 0)
        return true;
    const bool filled = FillGap(call, stop);
    // Rather a gap than no more scans at all.
    return filled || ++m_failedFills >= MostFailedFills;
}

SetupAnswer MWPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    if (ListMWChannels(call, DriverWithSettings<MWDeviceConfig>::SettingsOf(call.own), channels) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

/// Has `take` read the blocks with all records of the group since the last delivery, and notes what was read.
bool MWPoll::FetchMissed(const DriverCall& call, std::size_t group, const std::stop_token& stop,
                         const std::function<bool(MWBlockReader&)>& take)
{
    const MWScanGroup& scanned = m_groups.groups[group];
    const std::optional<MWRecordRange> held = ReadRange(call.index, scanned);
    if (!held || held->newest == 0 || scanned.places.empty())
        return held.has_value();
    // The last delivery may have left a backlog. Scans that have their values keep them.
    // The one clock may have been put back, the other stands while the computer sleeps.
    const double now = GetPerformanceSeconds();
    const double missed =
        MostBacklog +
        (m_filledAt ? now - *m_filledAt : std::max(GetLocalTimeSeconds() - LastDeliveryTime(), now - m_lastScan));
    // As in a poll, a slower group has one more.
    const std::int64_t count =
        CountScansInSpan(missed, scanned.interval, std::numeric_limits<int>::max() - 1) + (group > 0 ? 1 : 0);
    std::int64_t next = std::max({held->newest - count + 1, held->oldest, std::int64_t{1}});
    m_positions[group] = {.held = *held, .lastRead = held->newest, .first = next};
    while (next <= held->newest) {
        const int records = static_cast<int>(std::min<std::int64_t>(held->newest - next + 1, MostMWRecords));
        const QByteArray request = RecordsRequest(scanned, next, records);
        WriteTrace(FromCodePage(request), "MW Send");
        FlushDeviceInput(call.index);
        StringToDevice(call.index, request);
        const auto block =
            ReadRecorderBlock(call.index, MWStoredRecordsSize(static_cast<int>(scanned.places.size()), records));
        if (!block || stop.stop_requested())
            return false;
        auto reader = MWBlockReader::StoredRecords(*block, m_groups, scanned, call.device.channelInfo);
        if (!reader || reader.RecordCount() == 0 || !take(reader))
            return false;
        next += reader.RecordCount();
    }
    return true;
}

bool MWPoll::FillGap(const DriverCall& call, const std::stop_token& stop)
{
    const double start = GetPerformanceSeconds();
    m_slowRecords.Clear();
    const auto takeSlow = [this](MWBlockReader& reader) { return m_slowRecords.Add(reader); };
    if (m_groups.groups.size() > 1 && !FetchMissed(call, 1, stop, takeSlow))
        return false;

    GapScans gap(call.device.channelNames);
    std::vector<ScanChannelInfo> cells(call.device.channelNames.size(),
                                       ScanChannelInfo::WithStatus(ValueStatus::NoData));
    const auto store = [&cells](const MWValue& value) {
        cells.at(value.place) = ScanChannelInfo::WithStatus(value.status, value.value);
    };
    const std::int64_t now = platform::Clock().UtcMilliseconds();
    const double interval = m_groups.groups.front().interval;
    const Position& position = m_positions.front();
    const auto takeFast = [&](MWBlockReader& reader) {
        for (int record = 0; record < reader.RecordCount(); ++record) {
            const std::optional<TimeValue> time = reader.NextRecord();
            if (!time)
                return false;
            for (int channel = 0; channel < reader.ChannelCount(); ++channel) {
                const MWValue value = reader.NextValue();
                if (value.place < 0)
                    return false;
                store(value);
            }
            std::ranges::for_each(m_slowRecords.At(*time), store);
            // The unit's clock may differ from the program's, which may have been put back since.
            const std::int64_t age = position.lastRead - position.first - gap.Count();
            const double milliseconds = static_cast<double>(age) * interval * MillisecondsInSecond;
            gap.AddScan(UtcMillisecondsToTimeValue(now - std::llround(milliseconds)), cells);
        }
        return true;
    };
    if (!FetchMissed(call, 0, stop, takeFast) || !gap.Deliver(call.index, interval))
        return false;
    m_filledAt = start;
    return true;
}

void MWPoll::KeepAlive(const DriverCall& call)
{
    const DeviceInterfaceData& device = call.device;
    if (m_isSilent.exchange(false)) {
        WriteTrace("KeepAlive failed", device.name);
        RequestRecovery();
        ReconnectDevice(call.index);
        return;
    }
    const bool rests = device.openState == OpenState::Open && device.interfaceType == InterfaceType::ETHERNET &&
                       device.engineRunMark != PollState::Calling && !device.selected &&
                       device.onlineSuspendCount == 0 && device.autoRun.openOnDemand == 0;
    if (!rests || GetPerformanceSeconds() - m_lastAccess < IdleSeconds)
        return;
    m_lastAccess = GetPerformanceSeconds();
    // Until it answers. The result of the job itself may be that of a later one by the next call.
    m_isSilent = true;
    const bool started = StartDeviceJob(call.index, [this](const DriverCall& job, const std::stop_token&) {
        m_isSilent = !AskRecorder(job.index, "IS 0").IsList() && !AskRecorder(job.index, "IS 0").IsList();
        return !m_isSilent;
    });
    if (!started)
        m_isSilent = false;
}
