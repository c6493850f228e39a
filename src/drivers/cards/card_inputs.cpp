#include "drivers/cards/card_inputs.h"

#include "drivers/kit/device_channels.h"

namespace {

constexpr int LinesOfByte = 8;
constexpr int LinesOfWord = 16;
constexpr int LinesOfDoubleWord = 32;
constexpr int NumbersPerSlot = 100;
/// Of the lowest port of a card. The next ones follow.
constexpr int FirstPortNumber = 11;

int BitsOf(const CardCounter& counter)
{
    constexpr std::array Bits = {32, 24, 16};
    return counter.width >= 0 && counter.width < std::ssize(Bits) ? Bits[counter.width] : Bits.front();
}

/// Reads as many of the lines from `line` on as one query can.
CardQuery MakePortQuery(int slot, int line, int lineCount)
{
    const int port = (slot + 1) * NumbersPerSlot + FirstPortNumber + line / LinesOfByte;
    const int missing = lineCount - line;
    if (missing >= LinesOfDoubleWord)
        return {.command = FormatBytes("SENS:DIG:DATA:DWORD? (@%d)", port), .lines = LinesOfDoubleWord};
    if (missing >= LinesOfWord)
        return {.command = FormatBytes("SENS:DIG:DATA:WORD? (@%d)", port), .lines = LinesOfWord};
    return {.command = FormatBytes("SENS:DIG:DATA:BYTE? (@%d)", port), .lines = LinesOfByte};
}

std::optional<std::uint32_t> ReadPortValue(QByteArrayView answer)
{
    constexpr qsizetype PrefixLength = 2; // "#H"
    std::uint32_t value = 0;
    if (answer.size() <= PrefixLength || !NumberScanner(answer.sliced(PrefixLength)).ReadHex(value))
        return std::nullopt;
    return value;
}

} // namespace

std::vector<DeviceChannelInfo> MakeCardChannelTable(std::span<const Card> cards)
{
    std::vector<DeviceChannelInfo> table;
    for (const CardInput& input : ListCardInputs(cards)) {
        DeviceChannelInfo info = MakeChannelInfo(input.name, input.channel ? "SKIP" : "");
        info.kind = static_cast<int>(input.kind);
        info.used = !input.channel;
        if (input.kind == CardInput::Kind::DigitalLine)
            info.decimals = 0;
        table.push_back(info);
    }
    return table;
}

void MarkAsMeasured(DeviceChannelInfo& channel, const QString& unit)
{
    channel.used = true;
    channel.unit = unit.left(MaxChannelTextLength);
}

bool IsReading(const DeviceChannelInfo& channel)
{
    return channel.used && channel.kind == static_cast<int>(CardInput::Kind::Reading);
}

std::vector<CardQuery> MakeCardQueries(std::span<const Card> cards, const std::vector<DeviceChannelInfo>& table)
{
    std::vector<CardQuery> queries;
    const std::vector<CardInput> inputs = ListCardInputs(cards);
    for (auto input = inputs.begin(); input != inputs.end(); ++input) {
        const Card& card = cards[input->slot];
        CardQuery query;
        if (input->kind == CardInput::Kind::Counter)
            query = {.command = FormatBytes("SENSE:TOT:DATA? (@%s)", input->name), .counterBits = BitsOf(card.counter)};
        else if (input->kind == CardInput::Kind::DigitalLine)
            query = MakePortQuery(input->slot, input->line, DigitalInputBits(card.portUse));
        else
            continue;
        const auto first = input;
        input += std::max(query.lines, 1) - 1;
        const auto found = std::ranges::search(table, std::ranges::subrange(first, std::next(input)), {},
                                               &DeviceChannelInfo::name, &CardInput::name);
        query.firstInput = static_cast<int>(found.begin() - table.begin());
        if (!found.empty())
            queries.push_back(std::move(query));
    }
    return queries;
}

void StoreCardAnswer(const CardQuery& query, QByteArrayView answer, ScanRecord record)
{
    if (query.lines == 0) {
        std::int64_t count = 0;
        if (NumberScanner(answer).Read(count)) {
            const std::int64_t mask = (std::int64_t{1} << query.counterBits) - 1;
            SetScanValue(record, query.firstInput, ValueStatus::Valid, static_cast<float>(count & mask));
        }
        return;
    }
    const std::optional<std::uint32_t> port = ReadPortValue(answer);
    for (int line = 0; port && line < query.lines; ++line)
        SetScanValue(record, query.firstInput + line, ValueStatus::Valid, static_cast<float>(*port >> line & 1));
}

std::optional<CardReading> TakeCardReading(QByteArrayView& reply)
{
    if (reply.isEmpty())
        return std::nullopt;
    const auto takeItem = [&reply] {
        const qsizetype comma = reply.indexOf(',');
        const QByteArrayView item = comma < 0 ? reply : reply.first(comma);
        reply = comma < 0 ? QByteArrayView() : reply.sliced(comma + 1);
        return item.trimmed();
    };
    const QByteArrayView value = takeItem();
    return CardReading{value, takeItem()};
}
