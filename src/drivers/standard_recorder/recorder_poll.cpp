#include "drivers/standard_recorder/recorder_poll.h"

#include "common/time/clock.h"
#include "common/time/waits.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_block.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/standard_recorder/recorder_driver.h"
#include "drivers/standard_recorder/recorder_models.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/ports/xgpib.h"

namespace {

constexpr int HeadSize = 8;
constexpr int TimeOffset = 2;
constexpr int ValueSize = 2;
constexpr double RecoveryPause = 5;
constexpr double ClockTolerance = 2;
constexpr double ClockLead = 1;
constexpr int PauseAfterClock = 500;
constexpr QByteArrayView Trigger = "\033T\r\n";

std::uint16_t ReadWord(QByteArrayView bytes, std::endian order = std::endian::little)
{
    return RecorderBlockReader(bytes, order).Get<std::uint16_t>();
}

DeviceScanValue DecodeValue(std::uint16_t raw, const YRecorderLayout& layout, float factor)
{
    if (raw < layout.overflow || raw > layout.underflow)
        return {ValueStatus::Valid, static_cast<float>(static_cast<std::int16_t>(raw)) / factor};
    if (raw == layout.overflow)
        return {ValueStatus::Overflow, 0};
    return {raw == layout.underflow ? ValueStatus::Underflow : ValueStatus::Error, 0};
}

} // namespace

YRecorderPoll::YRecorderPoll()
    : SteppedPoll({.recoveryPause = RecoveryPause, .recoveryChecksSetup = true, .asksForSetup = true})
{
}

SteppedPoll::Request YRecorderPoll::MakeRequest(const DriverCall& call, int)
{
    const YRecorderLayout& layout = YRecorderLayoutOf(call.device.type);
    m_request = BuildYRecorderDataRequest(call.device);
    m_replyLength = HeadSize + call.device.scanChannelCount * (layout.bytesBeforeValue + ValueSize);
    return {.bytes = m_request, .longestReply = m_replyLength};
}

void YRecorderPoll::Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply)
{
    // The rest that these recorders need between two commands is no concern of a poll, whose reply comes first.
    if (!bytes.isEmpty()) {
        SendDeviceSendOptions(call.index);
        XGpib* const bus = call.device.interfaceType == InterfaceType::GPIB ? GetDeviceGpibPort(call.index) : nullptr;
        if (const qsizetype triggerAt = bus ? bytes.indexOf(Trigger) : -1; triggerAt >= 0) {
            WriteDeviceBytes(call.index, bytes.first(triggerAt));
            bus->Trigger();
            bytes = bytes.sliced(triggerAt + Trigger.size());
        }
        if (!bytes.isEmpty())
            WriteDeviceBytes(call.index, bytes);
    }
    SteppedPoll::Transmit(call, {}, longestReply);
}

SteppedPoll::Reply YRecorderPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord)
{
    // So begins an error.
    if (received.startsWith(QByteArrayView("\0\0", 2)))
        return Reply::Invalid;
    if (received.size() < m_replyLength || received.size() < HeadSize + ValueSize)
        return Reply::Incomplete;
    const YRecorderLayout& layout = YRecorderLayoutOf(call.device.type);
    const std::optional<TimeValue> time = RecorderBlockReader(received.sliced(TimeOffset)).GetTime(false);
    if (!time || received[HeadSize + layout.numberOffset] != 1)
        return Reply::Invalid;
    const std::optional<TimedRecord> record = AddRecord(call, *time);
    if (!record)
        return Reply::Invalid;

    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    QByteArrayView rest = received.sliced(HeadSize);
    for (int channel = 0; channel < call.device.scanChannelCount; ++channel) {
        const std::uint16_t raw = ReadWord(rest.sliced(layout.bytesBeforeValue),
                                           layout.bigEndianValues ? std::endian::big : std::endian::little);
        if (channel < std::ssize(table) && table[channel].used) {
            const DeviceScanValue value = DecodeValue(raw, layout, table[channel].factor);
            SetScanValue(record->values, channel, value.status, value.value);
        }
        const QByteArrayView alarms = rest.sliced(layout.numberOffset + 1);
        if (channel < std::ssize(record->alarmWords))
            record->alarmWords[channel] =
                MapAlarmNibbles(layout.wideAlarms ? ReadWord(alarms) : static_cast<std::uint8_t>(alarms.front()));
        rest = rest.sliced(layout.bytesBeforeValue + ValueSize);
    }
    return Reply::TakenLast;
}

void YRecorderPoll::ScanDone(const DriverCall& call)
{
    if (IsUR1000Family(call.device.type))
        FollowScanClock(call, ClockTolerance, SetYRecorderClock);
    else
        call.own.lastClockCheckTime = GetLocalTimeSeconds();
}

bool YRecorderPoll::Recover(const DriverCall& call, std::stop_token)
{
    const RaisedTimeout timeout(call.index, YRecorderListTimeout);
    const SetupAnswer answer = AskForSetup(call, 0);
    // One with more channels than the device is still listing them.
    AskStatusLine(call.index);
    return answer == SetupAnswer::Complete;
}

SetupAnswer YRecorderPoll::AskForSetup(const DriverCall& call, int)
{
    std::vector<DeviceChannelInfo> channels;
    if (ListYRecorderChannels(call, channels) == DEV_STATUS_ERROR)
        return SetupAnswer::None;
    KeepsChannelTable(call, channels);
    return SetupAnswer::Complete;
}

bool SetYRecorderClock(const DriverCall& call, bool, const std::stop_token&)
{
    StringToDevice(call.index, MakeClockCommand(',', ClockLead) + "\r\n");
    // A command has no answer of its own.
    const bool answers = AskStatusLine(call.index) || call.device.interfaceType == InterfaceType::GPIB;
    if (IsUR1000Family(call.device.type))
        StringToDevice(call.index, "UD0\r\n");
    SleepMilliseconds(PauseAfterClock);
    return answers;
}
