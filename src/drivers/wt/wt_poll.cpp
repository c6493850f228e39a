#include "drivers/wt/wt_poll.h"

#include "common/log/log.h"
#include "drivers/wt/wt_driver.h"
#include "drivers/wt/wt_exchange.h"
#include "drivers/wt/wt_items.h"
#include "drivers/wt/wt_preparation.h"
#include "drivers/wt/wt_values.h"
#include "engine/devices/config/device_files.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int LongestText = 1500;
constexpr int ValueSize = 4;
/// For the heads and the terminator.
constexpr int BlockAllowance = 30;

void Dump(const DriverCall& call, QByteArrayView received)
{
    if (!IsTraceCategoryOn(ReplyDumpTraceCategory))
        return;
    if (WTTransportOf(call.device) == WTTransport::Messages)
        call.own.scanBuffer.assign(received.begin(), received.end());
    DumpDeviceBufferToFile(call.index, static_cast<int>(received.size()));
}

PollRules RulesOf(WTTransport transport)
{
    // A new message makes the instrument drop a reply that was not fetched.
    return {.numberedReplies = transport == WTTransport::Messages,
            .setsUpConnection = true,
            .recoveryChecksSetup = true,
            .asksForSetup = true};
}

} // namespace

WTItemCounts CountWTItems(const DeviceInterfaceData& device, int valuesPerListItem)
{
    const auto lastUsed = [&device](std::ptrdiff_t from, std::ptrdiff_t to) {
        while (to > from && !device.channelInfo[to - 1].used)
            --to;
        return static_cast<int>(to - from);
    };
    const std::ptrdiff_t size = std::ssize(device.channelInfo);
    const std::ptrdiff_t normal = std::min<std::ptrdiff_t>(size, WTNormalItems);
    return {lastUsed(0, normal), (lastUsed(normal, size) + valuesPerListItem - 1) / valuesPerListItem};
}

WTPoll::WTPoll(WTTransport transport) : SteppedPoll(RulesOf(transport)), m_transport(transport) {}

SteppedPoll::Request WTPoll::MakeRequest(const DriverCall& call, int number)
{
    const DeviceType type = call.device.type;
    if (!IsNewerWT(type)) {
        m_request = IsWT1030Family(type) ? "H1\r\nOD\r\n" : "OD\r\n";
        return {m_request, LongestText};
    }
    const WTSettings& settings = WTDriver::SettingsOf(call.own);
    // As many as it can send, since the user may have changed their number at the instrument.
    int values = WTNormalItems;
    if (number == 0) {
        m_valuesPerListItem = settings.ValuesPerListItem();
        m_counts = CountWTItems(call.device, m_valuesPerListItem);
        m_request = type == DeviceType::WT1600 && settings.harmonics ? ":NUM:HARM:VAL?\r\n" : "NUM:VAL?\r\n";
    } else {
        values = WTListItems * m_valuesPerListItem;
        m_request = ":NUM:LIST:VAL?\r\n";
    }
    m_request = WTPackCommand(call.device, m_request);
    return {m_request, values * ValueSize + BlockAllowance};
}

SteppedPoll::Reply WTPoll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record)
{
    if (IsNewerWT(call.device.type))
        return TakeValues(call, number > 0, received, record);
    const std::optional<QByteArrayView> text = FindWTText(received);
    if (!text)
        return Reply::Incomplete;
    if (IsTraceCategoryOn(ReplyDumpTraceCategory))
        TraceCategory(ReplyDumpTraceCategory, FromCodePage(*text), "WT GD");
    if (IsWT1030Family(call.device.type))
        ConvertWTCodedText(*text, call.device, record);
    else
        ConvertWTText(*text, call.device, record);
    return Reply::TakenLast;
}

void WTPoll::Reconnected(const DriverCall&)
{
    RequestRecovery();
}

bool WTPoll::Recover(const DriverCall& call, std::stop_token)
{
    return RestoreWTMeasurement(call);
}

SetupAnswer WTPoll::AskForSetup(const DriverCall& call, int question)
{
    return AskForWTChannels(call, question);
}

SteppedPoll::Reply WTPoll::TakeValues(const DriverCall& call, bool isList, QByteArrayView received,
                                      ScanRecord record) const
{
    const int wanted = isList ? m_counts.list * m_valuesPerListItem : m_counts.normal;
    const WTBlock block = FindWTBlock(received, call.device.type, m_transport, wanted);
    if (block.state == WTBlock::State::Incomplete)
        return Reply::Incomplete;
    if (block.state == WTBlock::State::Invalid)
        return Reply::Invalid;
    Dump(call, received);
    // With another number of orders, as chosen at the instrument, the values would get into the wrong channels.
    if (!isList || block.values.size() == static_cast<qsizetype>(wanted) * ValueSize)
        ConvertWTBlock(block.values, call.device, isList ? WTNormalItems : 0, wanted, record);
    return isList || m_counts.list == 0 ? Reply::TakenLast : Reply::Taken;
}

void WTPoll::Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply)
{
    m_gathered = 0;
    m_messageTaken = false;
    if (m_transport != WTTransport::Messages)
        return SteppedPoll::Transmit(call, bytes, longestReply);
    if (!link)
        return;
    link->SetTimeout(call.device.timeout);
    link->Begin(bytes.toByteArray(), longestReply);
}

QByteArrayView WTPoll::Collected(const DriverCall& call)
{
    if (m_transport == WTTransport::Messages) {
        if (!link)
            return {};
        link->Advance();
        return link->Received();
    }
    if (call.device.interfaceType != InterfaceType::GPIB)
        return SteppedPoll::Collected(call);
    std::vector<std::uint8_t>& buffer = call.own.scanBuffer;
    // Not before it turns out that more has to come: a read keeps the bus from the others.
    if (std::exchange(m_messageTaken, false))
        SetDeviceReceiveBuffer(call.index, std::span(buffer).subspan(m_gathered));
    if (const int count = PollDeviceReceiveBuffer(call.index); count > 0) {
        m_gathered = std::min(m_gathered + count, static_cast<int>(buffer.size()));
        m_messageTaken = true;
    }
    return {buffer.data(), m_gathered};
}

int WTPoll::DiscardInput(const DriverCall& call)
{
    if (m_transport != WTTransport::Messages)
        return SteppedPoll::DiscardInput(call);
    if (link)
        link->Abandon();
    return 0;
}

bool WTPoll::IsLinkUp(const DriverCall& call)
{
    return m_transport == WTTransport::Messages ? link && link->IsUp() : SteppedPoll::IsLinkUp(call);
}
