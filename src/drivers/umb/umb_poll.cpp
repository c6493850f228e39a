#include "drivers/umb/umb_poll.h"

#include "drivers/umb/umb_frame.h"

#include <QtEndian>

#include <cmath>

namespace {

constexpr int MostPerRequest = 20;
constexpr int LongestEntry = 13;
constexpr int SpareRoom = 100;

/// The sensor takes some of its channels only one at a time.
bool IsAskedAlone(int channel)
{
    return channel >= 400 && channel <= 495 && channel % 5 == 0;
}

ValueStatus StatusOf(int code)
{
    if (code == 0x50 || code == 0x52)
        return ValueStatus::Overflow;
    return code == 0x51 || code == 0x53 ? ValueStatus::Underflow : ValueStatus::Error;
}

template <class Number>
DeviceScanValue ValueFrom(QByteArrayView bytes)
{
    if (bytes.size() < static_cast<qsizetype>(sizeof(Number)))
        return {ValueStatus::Error, 0};
    const auto value = static_cast<float>(qFromLittleEndian<Number>(bytes.data()));
    return std::isfinite(value) ? DeviceScanValue{ValueStatus::Valid, value} : DeviceScanValue{ValueStatus::Error, 0};
}

DeviceScanValue ReadValue(int type, QByteArrayView bytes)
{
    switch (type) {
    case 0x10:
        return ValueFrom<std::uint8_t>(bytes);
    case 0x11:
        return ValueFrom<std::int8_t>(bytes);
    case 0x12:
        return ValueFrom<std::uint16_t>(bytes);
    case 0x13:
        return ValueFrom<std::int16_t>(bytes);
    case 0x14:
        return ValueFrom<std::uint32_t>(bytes);
    case 0x15:
        return ValueFrom<std::int32_t>(bytes);
    case 0x16:
        return ValueFrom<float>(bytes);
    case 0x17:
        return ValueFrom<double>(bytes);
    default:
        return {ValueStatus::Error, 0};
    }
}

} // namespace

UMBPoll::UMBPoll(const UMBDeviceSettings& settings) : m_deviceClass(settings.deviceClass)
{
    std::vector<std::vector<RequestedChannel>> alone;
    m_requests.emplace_back();
    int place = 0;
    for (const UMBChannelInfo& channel : settings.PickedChannels()) {
        const RequestedChannel requested{channel.number, place++};
        if (IsAskedAlone(channel.number)) {
            alone.push_back({requested});
            continue;
        }
        if (m_requests.back().size() == MostPerRequest)
            m_requests.emplace_back();
        m_requests.back().push_back(requested);
    }
    if (m_requests.front().empty() && !alone.empty())
        m_requests.clear();
    m_requests.insert(m_requests.end(), alone.begin(), alone.end());
}

SteppedPoll::Request UMBPoll::MakeRequest(const DriverCall& call, int number)
{
    const std::vector<RequestedChannel>& channels = m_requests.at(number);
    QByteArray payload(1, static_cast<char>(channels.size()));
    for (const RequestedChannel& channel : channels) {
        payload += static_cast<char>(channel.number);
        payload += static_cast<char>(channel.number >> 8);
    }
    m_frame = MakeUMBFrame(m_deviceClass, call.device.secAddress, UMBCommand::OnlineData, payload);
    return {m_frame, LongestEntry * static_cast<int>(channels.size()) + SpareRoom};
}

SteppedPoll::Reply UMBPoll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record)
{
    const UMBReply reply = ReadUMBReply(received, UMBCommand::OnlineData);
    if (reply.state != UMBReplyState::Complete)
        return reply.state == UMBReplyState::Incomplete ? Reply::Incomplete : Reply::Invalid;
    // From another sensor on the line, whose answer came too late. The id 0 is for whichever there is.
    if (call.device.secAddress != 0 && reply.senderId != call.device.secAddress)
        return Reply::Misfit;
    UMBPayloadReader payload(reply.payload);
    int entries = payload.Byte() == UMBStatusOk ? payload.Byte() : 0;
    for (const RequestedChannel& channel : m_requests.at(number)) {
        if (entries-- <= 0)
            break;
        const int length = payload.Byte();
        UMBPayloadReader entry(payload.Take(length));
        if (length == 0 || entry.Left() < length)
            return Reply::Invalid;
        DeviceScanValue value{ValueStatus::Error, 0};
        if (const int code = entry.Byte(); code != UMBStatusOk) {
            value.status = StatusOf(code);
        } else {
            if (entry.Word() != channel.number)
                return Reply::Invalid;
            const int type = entry.Byte();
            value = ReadValue(type, entry.Take(entry.Left()));
        }
        SetScanValue(record, channel.place, value.status, value.value);
    }
    return number + 1 < std::ssize(m_requests) ? Reply::Taken : Reply::TakenLast;
}
