#include "drivers/gl_logger/gl_poll.h"

#include "common/numbers/number_scanner.h"
#include "drivers/gl_logger/gl_channels.h"
#include "drivers/gl_logger/gl_driver.h"
#include "drivers/kit/device_channels.h"
#include "engine/devices/table/device_types.h"

#include <QtEndian>

namespace {

// "#6" and six digits: the number of bytes that follow.
constexpr int HeaderSize = 8;
constexpr int LengthDigits = 6;
constexpr int SpareRoom = 100;

// Raw values that are none.
constexpr int FirstSpecialValue = 32764;
constexpr int Overflow = 32764;
constexpr int Underflow = -32767;

int SizeOf(const DeviceChannelInfo& channel)
{
    if (!channel.used)
        return 0;
    return static_cast<GLValueKind>(channel.kind) == GLValueKind::Long ? 4 : 2;
}

std::optional<int> BlockLength(QByteArrayView header)
{
    const QByteArrayView digits = header.sliced(2, LengthDigits);
    const bool isNumber = std::ranges::all_of(digits, [](char c) { return c >= '0' && c <= '9'; });
    return header.startsWith("#6") && isNumber ? std::optional(LeadingInt(digits)) : std::nullopt;
}

float Map(const DeviceChannelInfo& channel, float value)
{
    if (channel.rawLow == channel.rawHigh)
        return value;
    return (value - channel.rawLow) * (channel.scaledHigh - channel.scaledLow) / (channel.rawHigh - channel.rawLow) +
           channel.scaledLow;
}

DeviceScanValue Decode(const DeviceChannelInfo& channel, QByteArrayView data, bool hasUserScaling)
{
    const auto kind = static_cast<GLValueKind>(channel.kind);
    if (!channel.used || kind == GLValueKind::Unknown)
        return {};
    const int raw = kind == GLValueKind::Long ? qFromBigEndian<std::int32_t>(data.data())
                                              : qFromBigEndian<std::int16_t>(data.data());
    if (kind != GLValueKind::Long && std::abs(raw) >= FirstSpecialValue) {
        if (raw == Overflow)
            return {ValueStatus::Overflow, 0};
        return {raw == Underflow ? ValueStatus::Underflow : ValueStatus::Error, 0};
    }
    float value = static_cast<float>(raw) / channel.factor;
    if (kind == GLValueKind::ScaledShort)
        value = Map(channel, value);
    return {ValueStatus::Valid, hasUserScaling ? Map(channel, value) : value};
}

} // namespace

GLPoll::GLPoll(const DriverCall& call)
    : SteppedPoll({.recoveryPause = 0, .recoveryChecksSetup = true, .asksForSetup = true}),
      m_longestReply(HeaderSize + SpareRoom + 4 * std::max(call.device.channels, 0)),
      m_isUsb(call.device.interfaceType == InterfaceType::USB), m_usbRead(m_longestReply)
{
}

SteppedPoll::Request GLPoll::MakeRequest(const DriverCall&, int)
{
    return {":MEAS:OUTP:ONE?\r\n", m_longestReply};
}

SteppedPoll::Reply GLPoll::TakeReply(const DriverCall& call, int, QByteArrayView received, ScanRecord record)
{
    if (received.size() < HeaderSize)
        return Reply::Incomplete;
    const std::optional<int> length = BlockLength(received);
    int needed = 0;
    for (const DeviceChannelInfo& channel : call.device.channelInfo)
        needed += SizeOf(channel);
    if (!length || *length < needed || HeaderSize + *length > m_longestReply)
        return Reply::Invalid;
    if (received.size() < HeaderSize + *length)
        return Reply::Incomplete;
    // A channel that is turned on or off moves the values behind it.
    const std::pair before = std::exchange(m_lengths, {needed, *length});
    KeepsSetup(call, before.first != needed || before.second == *length);
    QByteArrayView data = received.sliced(HeaderSize);
    for (int position = 0; position < std::ssize(call.device.channelInfo); ++position) {
        const DeviceChannelInfo& channel = call.device.channelInfo[position];
        const DeviceScanValue value = Decode(channel, data, call.device.type == DeviceType::GL100);
        SetScanValue(record, position, value.status, value.value);
        data = data.sliced(SizeOf(channel));
    }
    return Reply::TakenLast;
}

bool GLPoll::Recover(const DriverCall& call, std::stop_token stop)
{
    // After a lost connection a logger on the bus has to be looked for, which takes a while.
    if (m_isUsb && !IsGLUsbDeviceOpen(call.index) && !OpenGLUsbDevice(call.index))
        return false;
    // It may have been without power.
    LockGLKeyboard(call);
    return CheckGLChannels(call, GLDriver::SettingsOf(call.own), stop);
}

SetupAnswer GLPoll::AskForSetup(const DriverCall& call, int question)
{
    return AskForGLChannel(call, GLDriver::SettingsOf(call.own), question);
}

void GLPoll::Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply)
{
    if (!m_isUsb)
        return SteppedPoll::Transmit(call, bytes, longestReply);
    WriteToGLUsb(call.index, bytes);
    m_blockStarted = false;
    m_usbRead.Start(call.index, 0, HeaderSize);
}

QByteArrayView GLPoll::Collected(const DriverCall& call)
{
    if (!m_isUsb)
        return SteppedPoll::Collected(call);
    const QByteArrayView received = m_usbRead.Received();
    if (!m_blockStarted && received.size() == HeaderSize) {
        // The library delivers just as many bytes as it is asked for.
        const int length = BlockLength(received).value_or(0);
        m_blockStarted = length > 0 && m_usbRead.Start(call.index, HeaderSize, length);
    }
    return received;
}

int GLPoll::DiscardInput(const DriverCall& call)
{
    return m_isUsb ? DiscardGLUsbInput(call.index) : SteppedPoll::DiscardInput(call);
}

bool GLPoll::IsLinkUp(const DriverCall& call)
{
    return m_isUsb ? IsGLUsbDeviceOpen(call.index) : SteppedPoll::IsLinkUp(call);
}
