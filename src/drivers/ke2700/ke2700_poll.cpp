#include "drivers/ke2700/ke2700_poll.h"

#include "common/log/log.h"
#include "common/time/clock.h"
#include "drivers/cards/card_setup.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke2700/ke2700_setup.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/network.h"
#include "platform/io/tcp_socket.h"

namespace {

constexpr double RecoveryPause = 5;
constexpr int BytesPerReading = 50;
constexpr int LeastReplySize = 100;
constexpr int LongestAnswer = 80;
/// The instrument reports an overflow as 9.9E37.
constexpr double Overflow = 1e30;

void StoreValue(ScanRecord record, int input, double value)
{
    const bool isValid = std::abs(value) < Overflow;
    SetScanValue(record, input, isValid ? ValueStatus::Valid : ValueStatus::Error, static_cast<float>(value));
}

/// Takes the text up to the next comma, and that comma.
QByteArrayView TakeItem(QByteArrayView& text)
{
    const qsizetype comma = text.indexOf(',');
    const QByteArrayView item = comma < 0 ? text : text.first(comma);
    text = comma < 0 ? QByteArrayView() : text.sliced(comma + 1);
    return item;
}

/// A value and its channel for each used channel, in their order. False when there is none.
bool TakeScan(const DriverCall& call, QByteArrayView line, ScanRecord record)
{
    const bool fromFront = KE2700Driver::SettingsOf(call.own).frontInputs;
    const auto& table = call.device.channelInfo;
    auto next = table.begin();
    bool any = false;
    while (!line.isEmpty()) {
        const QByteArrayView value = TakeItem(line);
        const QByteArrayView channel = TakeItem(line).trimmed();
        const auto named =
            fromFront ? table.begin() : std::find_if(next, table.end(), [channel](const DeviceChannelInfo& input) {
                return input.used && input.name == QLatin1StringView(channel);
            });
        if (named == table.end())
            continue;
        next = named + 1;
        if (const std::optional<double> number = NumberScanner(value).ReadDouble()) {
            StoreValue(record, static_cast<int>(named - table.begin()), *number);
            any = true;
        }
    }
    return any;
}

/// Asks a 2701 to give up its old connection.
void ResetConnection(const QString& host)
{
    constexpr int ResetPort = 2701;
    constexpr double PingSeconds = 0.5;
    constexpr std::chrono::milliseconds Limit(500);
    if (!Ping(host, PingSeconds, ResetPort))
        return;
    platform::TcpSocket socket;
    if (!socket.Create())
        return;
    socket.BeginConnect(ResolveHostAddress(host), ResetPort);
    if (socket.WaitConnected(Limit) == platform::ConnectProgress::Connected)
        socket.Write("KI2701", Limit);
}

} // namespace

KE2700Poll::KE2700Poll() : SteppedPoll({.timeoutRestarts = true, .recoveryPause = RecoveryPause}) {}

std::vector<KE2700Poll::Query> KE2700Poll::QueriesOf(const KE2700SetupInfo& settings)
{
    constexpr std::array CounterBits = {32, 24, 16};
    constexpr int LinesPerPort = 8;
    std::vector<Query> queries;
    const std::vector<CardInput> inputs = ListCardInputs(settings.cards);
    for (int input = 0; input < std::ssize(inputs); ++input) {
        const Card& card = settings.cards[inputs[input].slot];
        const int firstPort = (inputs[input].slot + 1) * 100 + 11;
        if (inputs[input].kind == CardInput::Kind::Counter) {
            const auto width = std::clamp<std::size_t>(card.counter.width, 0, CounterBits.size() - 1);
            queries.push_back({.command = FormatBytes("SENSE:TOT:DATA? (@%s)\r\n", inputs[input].name),
                               .firstInput = input,
                               .counterBits = CounterBits[width]});
        } else if (inputs[input].kind == CardInput::Kind::DigitalLine && inputs[input].line == 0) {
            const auto ask = [&](const char* size, int port, int lines) {
                queries.push_back({.command = FormatBytes("SENS:DIG:DATA:%s? (@%d)\r\n", size, firstPort + port),
                                   .firstInput = input + port * LinesPerPort,
                                   .lines = lines});
            };
            const int lines = DigitalInputBits(card.portUse);
            if (lines == 32)
                ask("DWORD", 0, lines);
            else if (lines >= 16)
                ask("WORD", 0, 16);
            if (lines == 24)
                ask("BYTE", 2, LinesPerPort);
            else if (lines == LinesPerPort)
                ask("BYTE", 0, lines);
        }
    }
    return queries;
}

SteppedPoll::Request KE2700Poll::MakeRequest(const DriverCall& call, int number)
{
    if (number > 0)
        return {.bytes = m_queries[number - 1].command, .longestReply = LongestAnswer};
    const KE2700SetupInfo& settings = KE2700Driver::SettingsOf(call.own);
    m_queries = QueriesOf(settings);
    m_triggerTime = GetPerformanceSeconds();
    return {.bytes = settings.options.Has(KEOption::EmulatingDAQ) ? "ROUT:SCAN:LSEL INT\r\nREAD?\r\n" : "READ?\r\n",
            .longestReply = std::max(call.device.scanChannelCount * BytesPerReading, LeastReplySize),
            .extraSeconds = std::max(settings.scanTime, m_longestScan)};
}

SteppedPoll::Reply KE2700Poll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record)
{
    const qsizetype end = received.indexOf(call.device.terminator);
    if (end < 0)
        return Reply::Incomplete;
    const QByteArrayView line = received.first(end).trimmed();
    if (number == 0) {
        WriteTrace(QString::fromLatin1(line), call.device.name);
        if (!TakeScan(call, line, record))
            return Reply::Invalid;
        m_longestScan = std::max(m_longestScan, GetPerformanceSeconds() - m_triggerTime);
        return m_queries.empty() ? Reply::TakenLast : Reply::Taken;
    }

    const Query& query = m_queries[number - 1];
    NumberScanner scanner(line);
    if (query.lines == 0) {
        const std::optional<std::int64_t> count = scanner.ReadInteger();
        if (!count)
            return Reply::Invalid;
        const std::int64_t mask = (std::int64_t{1} << query.counterBits) - 1;
        StoreValue(record, query.firstInput, static_cast<double>(*count & mask));
    } else {
        // "#H00FF"
        const std::optional<std::int64_t> lines = scanner.Skip("#H") ? scanner.ReadHexInteger() : std::nullopt;
        if (!lines)
            return Reply::Invalid;
        for (int bit = 0; bit < query.lines; ++bit)
            StoreValue(record, query.firstInput + bit, static_cast<double>(*lines >> bit & 1));
    }
    return number < std::ssize(m_queries) ? Reply::Taken : Reply::TakenLast;
}

bool KE2700Poll::Recover(const DriverCall& call, std::stop_token stop)
{
    const KE2700SetupInfo& settings = KE2700Driver::SettingsOf(call.own);
    CardSetup setup(call.index, stop);
    if (!setup.Ask("*IDN?"))
        return false;
    if (!settings.frontInputs)
        return InitKE2700(call.index, settings, KE2700Start::WithProgram, stop);
    setup.Send(KE2700ScanFormat);
    return true;
}

void KE2700Poll::ScanFailed(const DriverCall& call)
{
    if (call.device.interfaceType != InterfaceType::ETHERNET || IsNetDeviceConnected(call.index) ||
        m_isResetting.exchange(true))
        return;
    m_connectionReset = std::jthread([this, host = call.device.netAddress] {
        ResetConnection(host);
        m_isResetting = false;
    });
}
