#include "drivers/darwin/darwin_poll.h"

#include "common/time/clock.h"
#include "drivers/darwin/darwin_driver.h"
#include "drivers/darwin/darwin_link.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/connection/device_io.h"

namespace {

constexpr double RecoveryPause = 2;
constexpr double LongestBufferedInterval = 1;
constexpr double ClockTolerance = 60;
constexpr int LongestLine = 80;

// A block: two bytes, the time, the values, the checksum and one more byte.
constexpr int TimeOffset = 2;
constexpr int HeadSize = 8;
constexpr int EndSize = 2;
constexpr int ChannelHeadSize = 4;
constexpr int AlarmOffset = 2;
constexpr int MeasuredSize = 2;
constexpr int MathSize = 4;

// A buffered scan has another head, with the time backwards.
constexpr int BufferedTimeOffset = 6;
constexpr int BufferedHeadSize = 14;
constexpr int TimeFieldCount = 6;
constexpr int MillisecondsPerTenth = 100;

bool VerifyDarwinChecksum(QByteArrayView block)
{
    constexpr unsigned RightSum = 0xFF;
    const qsizetype length = block.size() - EndSize;
    unsigned sum = static_cast<unsigned>(length) + (static_cast<unsigned>(length) >> 8);
    for (const char byte : block.sliced(TimeOffset).chopped(1))
        sum += static_cast<std::uint8_t>(byte);
    return (sum & RightSum) == RightSum;
}

std::optional<TimeValue> TimeOf(QByteArrayView block, bool buffered)
{
    if (!buffered)
        return RecorderBlockReader(block.sliced(TimeOffset)).GetTime(false);
    QByteArray time = block.sliced(BufferedTimeOffset, TimeFieldCount).toByteArray();
    std::ranges::reverse(time);
    const int milliseconds = block[BufferedTimeOffset + TimeFieldCount] * MillisecondsPerTenth;
    time.append(static_cast<char>(milliseconds >> 8)).append(static_cast<char>(milliseconds));
    return RecorderBlockReader(time).GetTime();
}

DeviceScanValue TakeValue(RecorderBlockReader& reader, bool isMath)
{
    if (isMath) {
        const auto raw = reader.Get<std::int32_t>();
        return {RecorderValueStatus32(static_cast<std::uint32_t>(raw)), static_cast<float>(raw)};
    }
    const auto raw = reader.Get<std::int16_t>();
    return {RecorderValueStatus16(static_cast<std::uint16_t>(raw)), static_cast<float>(raw)};
}

} // namespace

DarwinPoll::DarwinPoll()
    : SteppedPoll({.timeoutRestarts = true,
                   .secondRetryLimit = true,
                   .recoveryPause = RecoveryPause,
                   .recoveryChecksSetup = true,
                   .asksForSetup = true})
{
}

// Setting the system up

int DarwinPoll::BufferStep(const DriverCall& call) const
{
    const double interval = call.device.sampleInterval;
    if (interval > LongestBufferedInterval || !m_canBuffer)
        return 0;
    return CountScansInSpan(interval, DarwinDriver::SettingsOf(call.own).measuringInterval,
                            std::numeric_limits<std::int16_t>::max());
}

/// False when the system is silent, except on the bus, where it need not answer. One that refuses is polled scan by
/// scan.
bool DarwinPoll::StartBuffer(const DriverCall& call, int step)
{
    constexpr int Attempts = 2;
    const QByteArray command = FormatBytes("_F0,001,%s,%d,0,%d\r\n", call.device.channelNames.last(),
                                           DarwinDriver::SettingsOf(call.own).transmitAlarms, step);
    std::optional<QByteArray> answer;
    for (int attempt = 0; attempt < Attempts && (attempt == 0 || (answer && answer->contains('E'))); ++attempt) {
        FlushDeviceInput(call.index);
        StringToDevice(call.index, command);
        answer = StringFromDevice(call.index, LongestLine);
    }
    m_canBuffer = !answer || !answer->startsWith("E1");
    return answer || call.device.interfaceType == InterfaceType::GPIB;
}

bool DarwinPoll::SetUp(const DriverCall& call)
{
    const int step = BufferStep(call);
    m_scans.clear();
    m_scansLeft = 0;
    bool done = !call.device.channelNames.isEmpty() && InitDarwinDevice(call.index, DarwinDriver::SettingsOf(call.own));
    if (done && step == 0 && m_bufferStep != 0)
        StringToDevice(call.index, "_F1\033Z");
    done = done && (step == 0 || StartBuffer(call, step));
    if (done)
        m_bufferStep = m_canBuffer ? step : 0;
    else
        RequestRecovery();
    return done;
}

bool DarwinPoll::Recover(const DriverCall& call, std::stop_token)
{
    return AskForSetup(call, 0) == SetupAnswer::Complete && SetUp(call);
}

SetupAnswer DarwinPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    if (ListDarwinChannels(call, channels) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

// Polling it

/// Another project may have changed the interval. While the system answers, that costs no scan.
void DarwinPoll::FollowInterval(const DriverCall& call)
{
    const int step = BufferStep(call);
    if (step == m_bufferStep)
        return;
    if (std::exchange(m_wantedStep, step) == step)
        RequestRecovery();
    else
        StartDeviceJob(call.index,
                       [this](const DriverCall& jobCall, const std::stop_token&) { return SetUp(jobCall); });
}

DeviceStatus DarwinPoll::Poll(const DriverCall& call)
{
    if (call.device.pollStep == 0 && !IsDeviceJobRunning(call.index))
        FollowInterval(call);
    const DeviceStatus status = Step(call);
    if (status != DEV_STATUS_ERROR || m_scans.empty())
        return status;
    // The system has only these left to give.
    int count = 0;
    for (const QByteArray& scan : m_scans) {
        if (const ScanRecord record = GetScanRecord(call.own, count); !record.empty()) {
            SetScanTime(record, TimeOf(scan, true).value_or(0));
            DecodeInto(call, scan, true, {record, GetScanStatusValues(call.own, count)});
            ++count;
        }
    }
    m_scans.clear();
    call.own.scanCount = count;
    call.own.requestTime = GetLocalTimeSeconds();
    return count > 0 ? DEV_STATUS_DONE : status;
}

SteppedPoll::Request DarwinPoll::MakeRequest(const DriverCall& call, int number)
{
    if (number == 0) {
        m_measured.clear();
        m_ask = m_scansLeft > 0 ? Ask::SameScanAgain : m_bufferStep != 0 ? Ask::BufferedCount : Ask::Transfer;
        const double measuringInterval = DarwinDriver::SettingsOf(call.own).measuringInterval;
        call.own.deviceScanInterval = m_bufferStep * measuringInterval;
    }
    // On the bus, commands have no answers, and the trigger is no text.
    const bool onBus = call.device.interfaceType == InterfaceType::GPIB;
    if (onBus && m_ask == Ask::Transfer) {
        m_ask = Ask::Measured;
        m_command = "TS0\r\n\033T\r\n" + Command(call);
    } else {
        m_command = Command(call);
    }
    return {.bytes = m_command, .longestReply = ReplyLength(call), .hasMarkers = onBus};
}

QByteArray DarwinPoll::Command(const DriverCall& call) const
{
    const DarwinSystemInfo& system = DarwinDriver::SettingsOf(call.own);
    switch (m_ask) {
    case Ask::Transfer:
        return "TS0\r\n";
    case Ask::Trigger:
        return "\033T\r\n";
    case Ask::Measured:
        return FormatBytes("FM1,001,%s\r\n", call.device.channelNames.value(system.MeasuredChannels() - 1));
    case Ask::Math:
        return FormatBytes("FM3,A01,A%02d\r\n", system.MathChannels());
    case Ask::BufferedCount:
        return "_D1\r\n";
    case Ask::BufferedScan:
        return "_D0\r\n";
    default:
        return "_D2\r\n";
    }
}

int DarwinPoll::ReplyLength(const DriverCall& call) const
{
    const DarwinSystemInfo& system = DarwinDriver::SettingsOf(call.own);
    const int measured = system.MeasuredChannels();
    const int math = system.MathChannels();
    switch (m_ask) {
    case Ask::Transfer:
    case Ask::Trigger:
    case Ask::BufferedCount:
        return LongestLine;
    case Ask::Measured:
        return HeadSize + measured * (ChannelHeadSize + MeasuredSize) + EndSize;
    case Ask::Math:
        return HeadSize + math * (ChannelHeadSize + MathSize) + EndSize;
    default:
        return BufferedHeadSize + measured * MeasuredSize + math * MathSize +
               (system.transmitAlarms ? (measured + math) * static_cast<int>(sizeof(std::uint16_t)) : 0) + EndSize;
    }
}

SteppedPoll::Reply DarwinPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    switch (m_ask) {
    case Ask::Transfer:
        return TakeAcceptance(received, Ask::Trigger);
    case Ask::Trigger:
        return TakeAcceptance(received, Ask::Measured);
    case Ask::BufferedCount:
        return TakeCount(received);
    default:
        return TakeBlock(call, received);
    }
}

SteppedPoll::Reply DarwinPoll::Continue(Ask next)
{
    m_ask = next;
    return Reply::Taken;
}

SteppedPoll::Reply DarwinPoll::TakeAcceptance(QByteArrayView received, Ask next)
{
    if (!received.endsWith('\n'))
        return Reply::Incomplete;
    return received.contains("E0\r\n") ? Continue(next) : Reply::Invalid;
}

SteppedPoll::Reply DarwinPoll::TakeCount(QByteArrayView received)
{
    if (!received.contains('\n'))
        return Reply::Incomplete;
    int count = 0;
    if (!NumberScanner(received).Read(count) || count < 0)
        return Reply::Invalid;
    if (count > MostScans) {
        RequestRecovery();
        return Reply::NothingNew;
    }
    m_scansLeft = count;
    return Continue(count > 0 ? Ask::BufferedScan : Ask::Transfer);
}

SteppedPoll::Reply DarwinPoll::TakeBlock(const DriverCall& call, QByteArrayView received)
{
    if (received == "E1\r\n")
        return Reply::Invalid;
    const int length = ReplyLength(call);
    if (received.size() < length)
        return Reply::Incomplete;
    const QByteArray block = received.first(length).toByteArray();
    if (!VerifyDarwinChecksum(block))
        return Reply::Invalid;
    if (m_ask == Ask::BufferedScan || m_ask == Ask::SameScanAgain)
        return TakeBufferedScan(call, block);
    if (m_ask == Ask::Measured && DarwinDriver::SettingsOf(call.own).MathChannels() > 0) {
        m_measured = block;
        return Continue(Ask::Math);
    }
    const QByteArray scan = m_measured + block;
    return AddScans(call, std::span(&scan, 1), false) ? Reply::TakenLast : Reply::Invalid;
}

SteppedPoll::Reply DarwinPoll::TakeBufferedScan(const DriverCall& call, const QByteArray& block)
{
    // After a request that got lost, the same scan is the one before.
    if (m_ask == Ask::BufferedScan || block != m_lastScan) {
        if (!TimeOf(block, true))
            return Reply::Invalid;
        m_scans.push_back(block);
        m_lastScan = block;
        --m_scansLeft;
    }
    if (m_scansLeft > 0)
        return Continue(Ask::BufferedScan);
    return AddScans(call, m_scans, true) ? Reply::TakenLast : Reply::Invalid;
}

bool DarwinPoll::AddScans(const DriverCall& call, std::span<const QByteArray> blocks, bool buffered)
{
    for (const QByteArray& block : blocks) {
        const std::optional<TimeValue> time = TimeOf(block, buffered);
        const std::optional<TimedRecord> record = time ? AddRecord(call, *time) : std::nullopt;
        if (!record)
            return false;
        DecodeInto(call, block, buffered, *record);
    }
    return true;
}

void DarwinPoll::DecodeInto(const DriverCall& call, QByteArrayView block, bool buffered,
                            const TimedRecord& record) const
{
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    const DarwinSystemInfo& system = DarwinDriver::SettingsOf(call.own);
    const int measured = system.MeasuredChannels();
    RecorderBlockReader reader(block.sliced(buffered ? BufferedHeadSize : HeadSize), std::endian::little);
    for (int channel = 0; channel < call.device.scanChannelCount; ++channel) {
        if (!buffered && channel == measured)
            reader.Skip(EndSize + HeadSize);
        std::uint16_t alarms = 0;
        if (!buffered) {
            reader.Skip(AlarmOffset);
            alarms = reader.Get<std::uint16_t>();
        }
        const DeviceScanValue value = TakeValue(reader, channel >= measured);
        if (buffered && system.transmitAlarms)
            alarms = reader.Get<std::uint16_t>();
        if (channel < std::ssize(table) && table[channel].used)
            SetScanValue(record.values, channel, value.status,
                         value.status == ValueStatus::Valid ? value.value / table[channel].factor : 0);
        else
            SetScanValue(record.values, channel, ValueStatus::NoData, 0);
        if (channel < std::ssize(record.alarmWords))
            record.alarmWords[channel] = MapAlarmNibbles(alarms);
    }
}

void DarwinPoll::ScanDone(const DriverCall& call)
{
    m_scans.clear();
    FollowScanClock(call, ClockTolerance, SetDarwinClock);
}
