#include "drivers/hp34970/hp34970_poll.h"

#include "drivers/cards/card_setup.h"
#include "drivers/hp34970/hp34970_driver.h"
#include "drivers/hp34970/hp34970_setup.h"
#include "drivers/kit/device_channels.h"

namespace {

constexpr int LongestScan = 30000;
constexpr int LongestAnswer = 200;
/// The instrument reports an overflow as 9.9E37.
constexpr double Overflow = 1e30;

void StoreValue(const DriverCall& call, ScanRecord record, const QString& input, double value)
{
    const auto& table = call.device.channelInfo;
    const auto channel = std::ranges::find(table, input, &DeviceChannelInfo::name);
    if (channel == table.end())
        return;
    const bool isValid = std::abs(value) < Overflow;
    SetScanValue(record, static_cast<int>(channel - table.begin()), isValid ? ValueStatus::Valid : ValueStatus::Error,
                 isValid ? static_cast<float>(value) : 0);
}

/// The value, the channel and its alarm of each reading, then ";" and their number.
bool TakeScan(const DriverCall& call, QByteArrayView line, ScanRecord record)
{
    const HPDeviceSettings& settings = HP34970Driver::SettingsOf(call.own);
    const qsizetype end = line.indexOf(';');
    if (end < 0)
        return false;
    for (int channel = 0; channel < call.device.scanChannelCount; ++channel)
        SetScanValue(record, channel, ValueStatus::Error, 0);
    NumberScanner scanner(line.first(end));
    for (int count = LeadingInt(line.sliced(end + 1)); count > 0; --count) {
        double value = 0;
        int number = 0;
        int alarm = 0;
        if (scanner.ReadList(',', value, number, alarm) != 3)
            return false;
        StoreValue(call, record, settings.NameOfInput(number), value);
        scanner.Skip(',');
    }
    return scanner.AtEnd();
}

/// How many channels it scans.
std::optional<int> AskScanSize(CardSetup& setup)
{
    std::optional<QByteArray> size = setup.Ask("ROUT:SCAN:SIZE?");
    // What is left of the scan that failed.
    while (size && (size->isEmpty() || size->contains(',')) && !setup.IsStopped())
        size = setup.ReadLine();
    return size ? std::optional(LeadingInt(*size)) : std::nullopt;
}

/// What each channel measures: "TEMP TC,K,..." or "VOLT". Other ranges than those of temperatures change by themselves.
QByteArrayList KindsOf(const QByteArray& configurations)
{
    QByteArrayList kinds = configurations.split('"');
    for (QByteArray& kind : kinds) {
        if (!kind.startsWith("TEMP"))
            kind = kind.split(' ').front();
    }
    return kinds;
}

} // namespace

HP34970Poll::HP34970Poll()
    : SteppedPoll({.timeoutRestarts = true, .recoveryPause = 0, .recoveryChecksSetup = true, .asksForSetup = true})
{
}

std::vector<HP34970Poll::Query> HP34970Poll::QueriesOf(const HPDeviceSettings& settings)
{
    constexpr std::array Queries = {"DIG:DATA:BYTE? (@%d)\r\n", "DIG:DATA:BYTE? (@%d)\r\n", "TOT:DATA? (@%d)\r\n"};
    std::vector<Query> queries;
    for (const Card& card : settings.cards) {
        for (std::size_t position = 0; position < std::min(Queries.size(), card.channels.size()); ++position) {
            const int number = card.channels[position].number;
            if (card.type == MultifunctionCard)
                queries.push_back({FormatBytes(Queries[position], number), settings.NameOfInput(number)});
        }
    }
    return queries;
}

SteppedPoll::Request HP34970Poll::MakeRequest(const DriverCall& call, int number)
{
    if (number > 0)
        return {.bytes = m_queries[number - 1].command, .longestReply = LongestAnswer};
    m_queries = QueriesOf(HP34970Driver::SettingsOf(call.own));
    return {.bytes = "INIT\r\nFETCH?;:ROUT:SCAN:SIZE?\r\n", .longestReply = LongestScan};
}

SteppedPoll::Reply HP34970Poll::TakeReply(const DriverCall& call, int number, QByteArrayView received,
                                          ScanRecord record)
{
    const qsizetype end = received.indexOf('\n');
    if (end < 0)
        return Reply::Incomplete;
    const QByteArrayView line = received.first(end).trimmed();
    if (number == 0) {
        if (!TakeScan(call, line, record))
            return Reply::Invalid;
    } else if (NumberScanner scanner(line); const std::optional<double> value = scanner.ReadDouble()) {
        StoreValue(call, record, m_queries[number - 1].input, *value);
    } else {
        return Reply::Invalid;
    }
    return number < std::ssize(m_queries) ? Reply::Taken : Reply::TakenLast;
}

void HP34970Poll::Reconnected(const DriverCall& call)
{
    SendHP34970ScanFormat(call.index);
}

/// After a power failure some of these instruments have no scan list, and would never measure again. Others may have
/// been set up for something else meanwhile.
bool HP34970Poll::Recover(const DriverCall& call, std::stop_token stop)
{
    CardSetup setup(call.index, stop);
    std::optional<int> size = AskScanSize(setup);
    // A port's late answer can be 0 too, and a reset costs the totals of the counters.
    if (size == 0)
        size = AskScanSize(setup);
    if (!size)
        return false;
    const HPDeviceSettings& settings = HP34970Driver::SettingsOf(call.own);
    std::optional<bool> isSetUp = *size > 0 ? MeasuresListedChannels(call, settings, setup) : false;
    // The trial scan does not tell another type of thermocouple.
    if (isSetUp == true && !m_configuration.isEmpty())
        isSetUp = KeepsConfiguration(settings, setup);
    if (!isSetUp)
        return false;
    if (*isSetUp) {
        SendHP34970ScanFormat(call.index);
        return true;
    }
    ForgetConfiguration();
    if (!InitHP(call.index, settings, stop))
        return false;
    StartHP34970Scans(call.index, settings);
    return true;
}

SetupAnswer HP34970Poll::AskForSetup(const DriverCall& call, int)
{
    CardSetup setup(call.index);
    const std::optional<bool> isSame = KeepsConfiguration(HP34970Driver::SettingsOf(call.own), setup);
    if (!isSame)
        return SetupAnswer::None;
    KeepsSetup(call, *isSame);
    return SetupAnswer::Complete;
}

std::optional<bool> HP34970Poll::KeepsConfiguration(const HPDeviceSettings& settings, CardSetup& setup)
{
    const std::optional<QByteArray> reply =
        setup.Ask("CONF? (@" + settings.Family().MakeScanRuns(settings.cards) + ")", LongestScan);
    if (!reply || !reply->startsWith('"'))
        return std::nullopt;
    const QByteArrayList kinds = KindsOf(*reply);
    if (m_configuration.isEmpty())
        m_configuration = kinds;
    return m_configuration == kinds;
}
