#include "drivers/smart_dac/smart_dac_poll.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/smart_dac/smart_dac_block.h"
#include "drivers/smart_dac/smart_dac_configuration.h"
#include "drivers/smart_dac/smart_dac_recording.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "platform/clock.h"

namespace {

constexpr int PollTraceCategory = 110;
constexpr double ClockTolerance = 20;
constexpr double RecoveryPause = 5;
constexpr int MostFailedFills = 3;
/// Of a scan on its way from the recorder.
constexpr double LongestDelay = 2;
constexpr double MillisecondsInSecond = 1000;

// The recorder's memory of its last scans. Each has a position, which only grows.
constexpr QByteArrayView MemoryStateQuery = "FFifoCur,1,1\r\n";
constexpr int MemoryStateSize = 40;
constexpr int PositionsOffset = 24;
constexpr int MostScansPerBlock = 9999;

struct MemoryState {
    std::int64_t oldest = 0;
    std::int64_t newest = 0;
};

MemoryState ParseMemoryState(QByteArrayView reply)
{
    RecorderBlockReader reader(reply);
    reader.Skip(PositionsOffset);
    const auto oldest = reader.Get<std::int64_t>();
    const auto newest = reader.Get<std::int64_t>();
    return {std::max<std::int64_t>(oldest, 0), std::max<std::int64_t>(newest, 0)};
}

std::optional<MemoryState> ReadMemoryState(int index)
{
    FlushDeviceInput(index);
    if (!StringToDevice(index, MemoryStateQuery.toByteArray()))
        return std::nullopt;
    const std::optional<QByteArray> reply = ReadDeviceExactly(index, MemoryStateSize);
    return reply ? std::optional(ParseMemoryState(*reply)) : std::nullopt;
}

/// "0101,A010": all that is asked for.
QByteArray UsedRange(const DeviceInterfaceData& device)
{
    qsizetype last = std::min<qsizetype>(std::ssize(device.channelInfo), device.channelNames.size()) - 1;
    while (last > 0 && !device.channelInfo[last].used)
        --last;
    return ToCodePage(device.channelNames.value(0) + ',' + device.channelNames.value(std::max<qsizetype>(last, 0)));
}

QByteArray MemoryRequest(const DeviceInterfaceData& device, std::int64_t position, int scans)
{
    return FormatBytes("FFifoCur,0,1,%s,%I64d,-1,%d\r\n", UsedRange(device), position, scans);
}

int ScansOfPoll(const DeviceInterfaceData& device)
{
    // A device that runs by itself may have no project.
    const double interval = device.autoRun.autoRunMode == AutoRunMode::Off ? device.sampleInterval.load() : 0;
    return CountScansInSpan(std::max(device.catchUpSpan, interval), device.deviceScanInterval, SmartDacPoll::MostScans);
}

struct MemoryScan {
    TimeValue time = 0; ///< as if the recorder's clock had never been put back or forth
    std::vector<ScanChannelInfo> cells;
};

/// Collects the scans of a gap, the oldest first.
struct MemoryScans {
    std::vector<MemoryScan> list;
    TimeValue lastTime = 0;  ///< what the recorder's clock showed at the last one
    double clockChanges = 0; ///< what it would show more by then

    void Add(TimeValue time, double interval, std::vector<ScanChannelInfo> cells)
    {
        const double step = time - lastTime - interval;
        if (!list.empty() && (time < lastTime || std::abs(step - SecondsPerHour) < LongestDelay))
            clockChanges -= step;
        lastTime = time;
        list.push_back({time + clockChanges, std::move(cells)});
    }
};

/// False for a block that cannot be read.
bool AddScans(const DeviceInterfaceData& device, SmartDacBlockReader& reader, MemoryScans& scans)
{
    for (int scan = 0; scan < reader.ScanCount(); ++scan) {
        const std::optional<TimeValue> time = reader.NextScan();
        if (!time || reader.ChannelCount() > device.channelNames.size())
            return false;
        std::vector<ScanChannelInfo> cells(device.channelNames.size(),
                                           ScanChannelInfo::WithStatus(ValueStatus::NoData));
        for (int channel = 0; channel < reader.ChannelCount(); ++channel) {
            const SmartDacValue taken = reader.NextValue();
            cells[channel] = ScanChannelInfo::WithStatus(taken.status, taken.value);
        }
        scans.Add(*time, device.deviceScanInterval, std::move(cells));
    }
    return true;
}

std::optional<QByteArray> ReadScans(const DriverCall& call, std::int64_t position, int scans)
{
    FlushDeviceInput(call.index);
    StringToDevice(call.index, MemoryRequest(call.device, position, scans));
    return ReadRecorderBlock(call.index, SmartDacBlockSize(scans, call.device.channels));
}

/// One moment by both clocks.
struct ClockPair {
    std::int64_t utcMilliseconds = 0; ///< of the computer
    TimeValue recorder = 0;

    /// What the program's clock showed so many seconds before. It may have been put back since.
    TimeValue ProgramTimeBefore(double seconds) const
    {
        return UtcMillisecondsToTimeValue(utcMilliseconds - std::llround(seconds * MillisecondsInSecond));
    }
};

/// By the recorder's newest scan at the time `asked`. Each answer may have been on its way for seconds.
std::optional<ClockPair> CompareClocks(const DriverCall& call, std::int64_t newest, std::int64_t asked)
{
    const std::optional<QByteArray> block = ReadScans(call, newest, 1);
    if (!block)
        return std::nullopt;
    SmartDacBlockReader reader(*block, call.device.channelInfo);
    const std::optional<TimeValue> time = reader ? reader.NextScan() : std::nullopt;
    if (!time)
        return std::nullopt;
    const TimeValue before = UtcMillisecondsToTimeValue(asked);
    const TimeValue after = UtcMillisecondsToTimeValue(platform::Clock().UtcMilliseconds());
    const bool isRight =
        *time >= before - LongestDelay - call.device.deviceScanInterval && *time <= after + LongestDelay;
    return ClockPair{isRight ? asked + std::llround((*time - before) * MillisecondsInSecond) : asked, *time};
}

/// The scans from the position to the end, and the position moves behind them. A reply may hold fewer than it was asked
/// for. False when there are none.
bool FetchScans(const DriverCall& call, std::int64_t& position, std::int64_t end, std::int64_t asked, GapScans& gap,
                const std::stop_token& stop)
{
    const std::optional<ClockPair> clocks = CompareClocks(call, end - 1, asked);
    MemoryScans scans;
    while (clocks && position < end && !stop.stop_requested()) {
        const std::optional<QByteArray> block = ReadScans(call, position, MostScansPerBlock);
        if (!block)
            break;
        SmartDacBlockReader reader(*block, call.device.channelInfo);
        if (!reader || !AddScans(call.device, reader, scans))
            return false;
        position += reader.ScanCount();
    }
    const auto add = [&](const MemoryScan& scan) {
        return gap.AddScan(clocks->ProgramTimeBefore(clocks->recorder + scans.clockChanges - scan.time), scan.cells);
    };
    return !scans.list.empty() && !stop.stop_requested() && std::ranges::all_of(scans.list, add);
}

SmartDacPoll::Moment Now()
{
    return {GetLocalTimeSeconds(), GetPerformanceSeconds()};
}

/// The one clock can be set back, the other stands while the computer sleeps. Scans that come twice do no harm.
double SecondsSince(const SmartDacPoll::Moment& moment)
{
    const SmartDacPoll::Moment now = Now();
    return std::max(now.time - moment.time, now.ticks - moment.ticks);
}

} // namespace

SmartDacPoll::SmartDacPoll(const SmartDacDeviceInfo& settings)
    : SteppedPoll(
          {.timeoutRestarts = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true}),
      m_backupMode(settings.backupMode), m_setsClock(settings.userLevel.load() == RecorderUserLevel::Administrator),
      m_lastScan(Now())
{
}

SteppedPoll::Request SmartDacPoll::MakeRequest(const DriverCall& call, int number)
{
    if (number == 0) {
        m_scans = ScansOfPoll(call.device);
        if (m_scans > 1)
            return {MemoryStateQuery, MemoryStateSize};
    }
    if (m_scans <= 1)
        m_request = "FData,1," + UsedRange(call.device) + "\r\n";
    if (IsTraceCategoryOn(PollTraceCategory))
        TraceCategory(PollTraceCategory, FromCodePage(m_request), call.device.name);
    return {m_request, SmartDacBlockSize(m_scans, call.device.channels)};
}

SteppedPoll::Reply SmartDacPoll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord)
{
    if (number > 0 || m_scans <= 1)
        return TakeScans(call, received);
    if (received.size() < MemoryStateSize)
        return received.startsWith("E1") && received.contains('\n') ? Reply::Invalid : Reply::Incomplete;
    const MemoryState memory = ParseMemoryState(received);
    m_scans = static_cast<int>(std::clamp<std::int64_t>(memory.newest, 1, m_scans));
    m_request = MemoryRequest(call.device, memory.newest - m_scans, m_scans);
    return Reply::Taken;
}

SteppedPoll::Reply SmartDacPoll::TakeScans(const DriverCall& call, QByteArrayView received)
{
    const RecorderBlockState state = JudgeRecorderBlock(received, SmartDacBlockSize(m_scans, call.device.channels));
    if (state != RecorderBlockState::Complete)
        return state == RecorderBlockState::Incomplete ? Reply::Incomplete : Reply::Invalid;
    SmartDacBlockReader reader(received.first(RecorderBlockSize(received)), call.device.channelInfo);
    if (!reader || reader.ChannelCount() > call.device.scanChannelCount)
        return Reply::Invalid;
    for (int scan = 0; scan < reader.ScanCount(); ++scan) {
        const std::optional<TimeValue> time = reader.NextScan();
        const std::optional<TimedRecord> record = time ? AddRecord(call, *time) : std::nullopt;
        if (!record)
            return Reply::Invalid;
        for (int channel = 0; channel < reader.ChannelCount(); ++channel) {
            const SmartDacValue taken = reader.NextValue();
            SetScanValue(record->values, channel, taken.status, taken.value);
            record->alarmWords[channel] = taken.alarms;
        }
    }
    return Reply::TakenLast;
}

void SmartDacPoll::ScanDone(const DriverCall& call)
{
    m_failedFills = 0;
    m_lastScan = Now();
    // What the recorder has added since the recovery. The next poll waits for so short a job.
    if (HasMissedScans() && m_fillPosition)
        StartDeviceJob(call.index,
                       [this](const DriverCall& job, const std::stop_token& stop) { return FillGap(job, stop); });
    else if (m_setsClock)
        FollowScanClock(call, ClockTolerance, SetSmartDacClock);
}

bool SmartDacPoll::Recover(const DriverCall& call, std::stop_token stop)
{
    m_fillPosition.reset();
    std::vector<DeviceChannelInfo> channels;
    if (!PrepareSmartDacForScans(call, m_backupMode) || ListSmartDacChannels(call, channels) == DEV_STATUS_ERROR)
        return false;
    if (!KeepsChannelTable(call, channels))
        return true;
    if (call.device.interfaceType != InterfaceType::ETHERNET || !IsGapFillingAfterReconnectOn() ||
        (FindGap(call) && FillGap(call, stop)))
        return true;
    TraceCategory(PollTraceCategory, "Gap filling failed", call.device.name);
    // Rather a gap than no more scans at all.
    return ++m_failedFills >= MostFailedFills;
}

SetupAnswer SmartDacPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    if (ListSmartDacChannels(call, channels) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

bool SmartDacPoll::FindGap(const DriverCall& call)
{
    const DeviceInterfaceData& device = call.device;
    const double span = SecondsSince(m_lastScan);
    const int missed = CountScansInSpan(span + device.deviceScanInterval, device.deviceScanInterval, MostScansPerBlock);
    const std::optional<MemoryState> memory = ReadMemoryState(call.index);
    if (!memory)
        return false;
    TraceCategory(PollTraceCategory,
                  Format("%s: %f,%f,%d,%I64d,%I64d", device.name, span, device.deviceScanInterval, missed,
                         memory->oldest, memory->newest),
                  "GX Fifo");
    m_fillPosition = std::max(memory->newest - missed, memory->oldest);
    return true;
}

bool SmartDacPoll::FillGap(const DriverCall& call, const std::stop_token& stop)
{
    const std::int64_t asked = platform::Clock().UtcMilliseconds();
    const std::optional<MemoryState> memory = ReadMemoryState(call.index);
    if (!memory || *m_fillPosition >= memory->newest)
        return memory.has_value();
    GapScans gap(call.device.channelNames);
    return FetchScans(call, *m_fillPosition, memory->newest, asked, gap, stop) &&
           gap.Deliver(call.index, call.device.deviceScanInterval);
}
