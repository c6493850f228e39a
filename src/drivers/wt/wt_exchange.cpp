#include "drivers/wt/wt_exchange.h"

#include "common/busy.h"
#include "common/log/log.h"
#include "drivers/wt/wt_models.h"
#include "drivers/wt/wt_poll.h"
#include "engine/devices/table/device_table.h"
#include "platform/code_page.h"

#include <QtEndian>

namespace {

constexpr int FrameHeadSize = 4;
constexpr int FrameLengthOffset = 2;
constexpr char CommandFrame = '\x80';
constexpr qsizetype LongestFrame = 0xFFFF;

constexpr int LongestList = 10000;

/// Null when the device is not open over messages.
TmcLink* LinkOf(const DeviceInterfaceData& device)
{
    const auto* const poll = dynamic_cast<const WTPoll*>(device.driverRuntime.get());
    return poll ? poll->link.get() : nullptr;
}

std::optional<QByteArray> ReceiveFrame(int index)
{
    const std::optional<QByteArray> head = ReadDeviceExactly(index, FrameHeadSize);
    return head ? ReadDeviceExactly(index, qFromBigEndian<std::uint16_t>(head->constData() + FrameLengthOffset))
                : std::nullopt;
}

/// In pieces, since a serial line takes seconds for the whole.
std::optional<QByteArray> ReceiveListFromPort(int index, int fields, BusyWindow* window)
{
    constexpr int PieceLength = 250;
    QByteArray list;
    while (list.size() < LongestList) {
        const std::optional<QByteArray> piece = StringFromDevice(index, PieceLength);
        if (!piece)
            return std::nullopt;
        list += *piece;
        if (window && !window->Update(std::min<double>(static_cast<double>(list.count(';')), fields)))
            break;
        if (piece->endsWith('\n'))
            return list;
    }
    // What is still to come must not pass for the next reply.
    FlushDeviceInput(index);
    DrainDeviceInput(index);
    return std::nullopt;
}

} // namespace

QByteArray WTPackCommand(const DeviceSettings& device, QByteArray text)
{
    const WTTransport transport = WTTransportOf(device);
    if (transport == WTTransport::Framed || device.interfaceType == InterfaceType::USB)
        text.replace('\r', "").replace('\n', "");
    if (transport != WTTransport::Framed)
        return text;
    text.truncate(LongestFrame);
    QByteArray frame(FrameHeadSize, '\0');
    frame[0] = CommandFrame;
    qToBigEndian(static_cast<std::uint16_t>(text.size()), frame.data() + FrameLengthOffset);
    return frame + text;
}

bool WTSendCommand(int index, const QByteArray& text, WTAcknowledge acknowledge, TextSecrecy secrecy)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const WTTransport transport = WTTransportOf(device);
    if (transport == WTTransport::Port)
        return StringToDevice(index, text, secrecy);
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(secrecy == TextSecrecy::Secret ? "********" : FromCodePage(text), "WTSendCommand");
    const QByteArray packed = WTPackCommand(device, text);
    if (transport == WTTransport::Messages) {
        TmcLink* const link = LinkOf(device);
        return link && link->Exchange(packed, 0);
    }
    if (!WriteDeviceBytes(index, packed, true))
        return false;
    return acknowledge == WTAcknowledge::None || text.contains('?') ||
           ReadDeviceExactly(index, FrameHeadSize).has_value();
}

std::optional<QByteArray> WTReceiveReply(int index, int longest)
{
    const DeviceInterfaceData& device = GetDevice(index);
    const WTTransport transport = WTTransportOf(device);
    if (transport == WTTransport::Port)
        return StringFromDevice(index, longest);
    std::optional<QByteArray> reply;
    if (transport == WTTransport::Framed)
        reply = ReceiveFrame(index);
    else if (TmcLink* const link = LinkOf(device))
        reply = link->Exchange({}, longest);
    if (reply)
        reply->truncate(longest);
    if (TraceLevel() != TraceLevelOff)
        WriteTrace(reply ? FromCodePage(*reply) : "ERROR", "WTReceiveReply");
    return reply;
}

std::optional<QByteArray> WTAsk(int index, const QByteArray& query, int longest)
{
    return WTSendCommand(index, query) ? WTReceiveReply(index, longest) : std::nullopt;
}

std::optional<QByteArray> WTReceiveList(int index, int fields, BusyWindow* window)
{
    if (WTTransportOf(GetDevice(index)) == WTTransport::Port)
        return ReceiveListFromPort(index, fields, window);
    std::optional<QByteArray> list = WTReceiveReply(index, LongestList);
    return !window || window->Update(fields) ? list : std::nullopt;
}
