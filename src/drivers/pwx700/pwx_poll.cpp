#include "drivers/pwx700/pwx_poll.h"

#include "common/format.h"
#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/opc/item_values.h"
#include "drivers/pwx700/pwx_link.h"
#include "engine/devices/commands/command_processor.h"

#include <QtEndian>

namespace {

// "gd" and four digits of CRC; then the values.
constexpr int HeaderSize = 6;
constexpr int ValueSize = 8;

constexpr double GapLead = 500;
constexpr double GapTail = 60;

ValueStatus PWXClassifyValue(double value)
{
    // The logger's marks are powers of ten, from 1e31 on.
    constexpr std::pair<double, ValueStatus> Limits[] = {{9.9e30, ValueStatus::Valid},
                                                         {1.01e31, ValueStatus::Error},
                                                         {1.001e32, ValueStatus::Overflow},
                                                         {1.0001e33, ValueStatus::Underflow},
                                                         {1.00001e34, ValueStatus::NoData}};
    for (const auto& [limit, status] : Limits) {
        if (value < limit)
            return status;
    }
    return ValueStatus::Error;
}

} // namespace

PWXPoll::PWXPoll(const PWXConfig& settings)
    : SteppedPoll({.asksForSetup = true}), m_settings(settings), m_channels(settings.Channels()),
      m_start(GetLocalTimeSeconds()), m_values(m_channels.size()), m_delivered(m_channels.size())
{
}

SteppedPoll::Request PWXPoll::MakeRequest(const DriverCall& call, int)
{
    keepAlive.NoteAccess();
    QByteArrayList identifiers;
    for (const PWXChannelInfo& channel : m_channels)
        identifiers += ToCodePage(channel.identifier);
    const QByteArray list = identifiers.join('\n');
    m_request = MakePWXRequest(call.index, m_settings.login.Get(), FormatBytes("GD\n%d", list.size())) + list;
    return {m_request, std::max(HeaderSize + ValueSize * static_cast<int>(m_channels.size()), PWXTextHeaderSize)};
}

SteppedPoll::Reply PWXPoll::TakeReply(const DriverCall&, int, QByteArrayView received, ScanRecord record)
{
    if (received.startsWith("pwx")) {
        // A text, such as a refusal.
        const auto header = received.size() >= PWXTextHeaderSize ? ParsePWXTextHeader(received) : std::nullopt;
        return header && received.size() >= PWXTextHeaderSize + header->length ? Reply::Misfit : Reply::Incomplete;
    }
    const qsizetype size = HeaderSize + ValueSize * std::ssize(m_channels);
    if (received.size() < size)
        return Reply::Incomplete;
    std::uint16_t crc = 0;
    NumberScanner scanner(received.first(HeaderSize));
    if (!scanner.Skip("gd") || !scanner.ReadHex(crc) ||
        crc != ComputeCrc16(received.sliced(HeaderSize, size - HeaderSize)))
        return Reply::Invalid;
    TakeValues(received.sliced(HeaderSize), record);
    return Reply::TakenLast;
}

void PWXPoll::TakeValues(QByteArrayView values, ScanRecord record)
{
    for (int channel = 0; channel < std::ssize(m_channels); ++channel) {
        const double value = qFromLittleEndian<double>(values.data() + static_cast<qsizetype>(channel) * ValueSize);
        const ValueStatus status = PWXClassifyValue(value);
        m_values[channel] = {status, status == ValueStatus::Valid ? static_cast<float>(value) : 0};
        SetScanValue(record, channel, m_values[channel].status, m_values[channel].value);
    }
}

std::vector<int> PWXPoll::ChangedTriggers() const
{
    std::vector<int> changed;
    for (std::size_t i = 0; i < m_channels.size(); ++i) {
        const DeviceScanValue& before = m_delivered[i];
        if (m_channels[i].isTrigger && before.status == ValueStatus::Valid && before.value != m_values[i].value)
            changed.push_back(static_cast<int>(i) + 1);
    }
    return changed;
}

void PWXPoll::ScanDone(const DriverCall& call)
{
    StartTriggerScript(m_settings.triggerScript, ChangedTriggers());
    m_delivered = m_values;
    const bool hasGap = keepAlive.TakeFailure() || HasMissedScans();
    if (!hasGap || !IsGapFillingAfterReconnectOn())
        return;
    const double lastData = LastDeliveryTime() > 0 ? LastDeliveryTime() : m_start;
    GapDownloader::Of(call.device.type)
        ->Queue(call.index, {lastData - GapLead, GetLocalTimeSeconds() + GapTail}, GapTail);
}

/// Somebody may give its channels other units. Those that it gets in addition are of no concern here.
SetupAnswer PWXPoll::AskForSetup(const DriverCall& call, int)
{
    const std::optional<PWXConfig> layout = PWXLink(call.index, m_settings.login).ReadLoggerInfo();
    if (!layout)
        return SetupAnswer::None;
    const auto unitOf = [](const PWXChannelInfo& channel) { return channel.unit.left(MaxChannelTextLength); };
    KeepsSetup(call, PWXCompareConfig(m_settings, *layout, true) != PWXDifference::None ||
                         std::ranges::equal(layout->Channels(), call.device.channelInfo, {}, unitOf,
                                            &DeviceChannelInfo::unit));
    return SetupAnswer::Complete;
}
