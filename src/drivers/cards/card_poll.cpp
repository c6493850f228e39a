#include "drivers/cards/card_poll.h"

#include "common/time/clock.h"

SteppedPoll::Request CardPoll::MakeRequest(const DriverCall& call, int number)
{
    if (number == 0) {
        m_readings = static_cast<int>(std::ranges::count_if(call.device.channelInfo, IsReading));
        m_queries = MakeCardQueries(CardsOf(call), call.device.channelInfo);
        m_scanStart = GetPerformanceSeconds();
    }
    if (m_readings > 0 && number == 0) {
        Request request = MakeScanRequest(call, m_readings);
        request.extraSeconds = ScanSeconds(call);
        return request;
    }
    const std::size_t query = number - (m_readings > 0 ? 1 : 0);
    if (query >= m_queries.size())
        return {.longestReply = 1};
    m_command = m_queries[query].command + "\r\n";
    return {.bytes = m_command, .longestReply = CardQuery::LongestAnswer, .canGoUnanswered = true};
}

SteppedPoll::Reply CardPoll::TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record)
{
    const bool isScan = m_readings > 0 && number == 0;
    const std::size_t query = number - (m_readings > 0 ? 1 : 0);
    if (isScan) {
        if (const Reply reply = TakeReadings(call, received, record); reply != Reply::Taken)
            return reply;
        m_longestScan = std::max(m_longestScan, GetPerformanceSeconds() - m_scanStart);
        return m_queries.empty() ? Reply::TakenLast : Reply::Taken;
    }
    if (query >= m_queries.size())
        return Reply::Invalid;
    // Nothing at all means that the time is up.
    if (!received.isEmpty() && !received.contains(call.device.terminator))
        return Reply::Incomplete;
    StoreCardAnswer(m_queries[query], received.trimmed(), record);
    return query + 1 < m_queries.size() ? Reply::Taken : Reply::TakenLast;
}

bool CardPoll::TakeNamedReadings(const DriverCall& call, QByteArrayView line, ScanRecord record,
                                 void (*store)(ScanRecord record, int channel, double value))
{
    // They come in the order of the table.
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    auto next = table.begin();
    bool any = false;
    while (const std::optional<CardReading> reading = TakeCardReading(line)) {
        const auto channel = std::find_if(next, table.end(), [&reading](const DeviceChannelInfo& info) {
            return IsReading(info) && info.name == QLatin1StringView(reading->channel);
        });
        const std::optional<double> value = NumberScanner(reading->value).ReadDouble();
        if (channel == table.end())
            continue;
        next = channel + 1;
        if (value) {
            store(record, static_cast<int>(channel - table.begin()), *value);
            any = true;
        }
    }
    return any;
}
