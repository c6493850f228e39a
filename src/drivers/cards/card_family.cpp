#include "drivers/cards/card_family.h"

namespace {

constexpr int OffsetCompensationFlag = 1;
constexpr int DryCircuitFlag = 2;
constexpr int MostAveragedReadings = 1'000'000;

/// The first entry for a position outside the list.
template <class List>
const auto& EntryAt(const List& list, int position)
{
    return list[position >= 0 && position < std::ssize(list) ? position : 0];
}

int WithinList(int position, std::size_t length)
{
    return std::clamp(position, 0, std::max(static_cast<int>(length) - 1, 0));
}

QByteArray SentFor(const MeasuringChoices& choices, int position)
{
    return choices.empty() ? QByteArray() : QByteArray(choices[WithinList(position, choices.size())].sent);
}

QByteArray OnOff(bool on)
{
    return on ? "ON" : "OFF";
}

/// The channels that lie half the card further on are the sense wires of those before.
int HalfOf(const Card& card)
{
    return static_cast<int>(std::ranges::count(card.channels, false, &CardChannel::isCurrentInput)) / 2;
}

} // namespace

const CardModel& CardFamily::ModelOf(const Card& card) const
{
    return EntryAt(models, card.type);
}

int CardFamily::TypeOfModel(QByteArrayView name) const
{
    const auto model =
        std::find_if(models.begin() + 1, models.end(), [name](const CardModel& m) { return name == m.name; });
    return model == models.end() ? 0 : static_cast<int>(model - models.begin());
}

const std::vector<MeasuringFunction>& CardFamily::FunctionsOf(const CardChannel& channel) const
{
    return channel.isCurrentInput ? currentFunctions : voltageFunctions;
}

const MeasuringFunction& CardFamily::FunctionOf(const CardChannel& channel) const
{
    return EntryAt(FunctionsOf(channel), channel.function);
}

Card CardFamily::MakeCard(int slot, int type) const
{
    Card card{.type = type};
    const CardModel& model = ModelOf(card);
    for (int position = 0; position < model.channels; ++position)
        card.channels.push_back({.number = (slot + 1) * numbersPerSlot + position + 1,
                                 .isCurrentInput = position >= model.channels - model.currentInputs,
                                 .time = firstTime});
    return card;
}

void CardFamily::LimitIndexes(CardChannel& channel) const
{
    channel.function = WithinList(channel.function, FunctionsOf(channel).size());
    if (!channel.IsMeasured())
        return;
    const MeasuringFunction& function = FunctionOf(channel);
    channel.range = WithinList(channel.range, function.ranges.size());
    channel.time = WithinList(channel.time, function.times.size());
}

// Settings lines

void CardFamily::ReadCard(LocalLinesReader& reader, int slot, Card& card) const
{
    int announced = 0;
    int hasCounter = 0;
    reader.TakeNumbers(card.type, announced, hasCounter, card.portUse);
    card.type = WithinList(card.type, models.size());
    CardCounter counter = card.counter;
    if (hasCounter != 0)
        reader.TakeNumbers(counter.enabled, counter.resets, counter.fallingEdge, counter.width);

    const std::vector<CardChannel> model = MakeCard(slot, card.type).channels;
    const int voltageInputs = ModelOf(card).channels - ModelOf(card).currentInputs;
    card.channels.clear();
    CardChannel channel;
    const int count = reader.LimitCount(announced, 1);
    for (int position = 0; position < count; ++position) {
        int flags = 0;
        double last = 0;
        reader.TakeNumbers(channel.number, channel.used, channel.function, channel.range, channel.time, flags, last);
        channel.isCurrentInput = position >= voltageInputs;
        channel.offsetCompensation = (flags & OffsetCompensationFlag) != 0;
        channel.dryCircuit = (flags & DryCircuitFlag) != 0;
        if (options.Has(CardOption::Delay))
            channel.delay = static_cast<float>(last);
        else
            channel.averaging = last > 0 && last < MostAveragedReadings ? static_cast<int>(last) : 0;
        CardChannel stored = channel;
        LimitIndexes(stored);
        card.channels.push_back(stored);
    }
    // Older settings lack the current inputs.
    for (std::size_t position = card.channels.size(); position < model.size(); ++position)
        card.channels.push_back(model[position]);
    // The counter of a card without stored channels is as new as they are.
    card.counter = count == 0 && !model.empty() ? CardCounter{} : counter;
}

void CardFamily::WriteCard(LocalLinesWriter& writer, const Card& card) const
{
    writer.Line("%d,%d,1,%d,0,0,0,0", card.type, static_cast<int>(card.channels.size()), card.portUse);
    const CardCounter& counter = card.counter;
    writer.Line("%d,%d,%d,%d,0,0,0,0", counter.enabled, counter.resets, counter.fallingEdge, counter.width);
    for (const CardChannel& channel : card.channels) {
        const int flags =
            (channel.offsetCompensation ? OffsetCompensationFlag : 0) | (channel.dryCircuit ? DryCircuitFlag : 0);
        const QString last =
            options.Has(CardOption::Delay) ? Format("%f", channel.delay) : Format("%d", channel.averaging);
        writer.Line("%d,%d,%d,%d,%d,%d,%s,0,0,0,0", channel.number, channel.used, channel.function, channel.range,
                    channel.time, flags, last);
    }
}

// Commands

QByteArray CardFamily::MakeScanRuns(std::span<const Card> cards) const
{
    QByteArrayList runs;
    for (const Card& card : cards) {
        if (!ModelOf(card).isScanned)
            continue;
        const auto isMeasured = [](const CardChannel& channel) { return channel.IsMeasured(); };
        for (auto first = card.channels.begin();;) {
            first = std::find_if(first, card.channels.end(), isMeasured);
            if (first == card.channels.end())
                break;
            const auto end = std::find_if_not(first, card.channels.end(), isMeasured);
            const int last = std::prev(end)->number;
            runs += first->number == last ? QByteArray::number(last) : FormatBytes("%d:%d", first->number, last);
            first = end;
        }
    }
    return runs.join(',');
}

int CardFamily::CountScannedChannels(std::span<const Card> cards) const
{
    int count = 0;
    for (const Card& card : cards) {
        if (ModelOf(card).isScanned)
            count += static_cast<int>(std::ranges::count_if(card.channels, &CardChannel::IsMeasured));
    }
    return count;
}

QByteArrayList CardFamily::MakeCommands(const CardChannel& channel, const QByteArray& unit) const
{
    const MeasuringFunction& function = FunctionOf(channel);
    QByteArrayList commands;
    for (const MeasuringCommand& command : function.commands) {
        if (command.applies && !command.applies(channel))
            continue;
        QByteArray text = command.pattern;
        text.replace("{n}", QByteArray::number(channel.number));
        text.replace("{range}", SentFor(function.ranges, channel.range));
        text.replace("{time}", SentFor(function.times, channel.time));
        text.replace("{average}", QByteArray::number(channel.averaging));
        text.replace("{unit}", unit);
        text.replace("{oc}", OnOff(channel.offsetCompensation));
        text.replace("{dry}", OnOff(channel.dryCircuit));
        commands += text;
    }
    return commands;
}

// Editing

bool ChooseFunction(const CardFamily& family, Card& card, int row, int function)
{
    CardChannel& channel = card.channels.at(row);
    CardChannel changed = channel;
    changed.function = function;
    changed.offsetCompensation = false;
    changed.dryCircuit = false;
    const MeasuringFunction& chosen = family.FunctionOf(changed);
    if (chosen.isFourWire && row >= HalfOf(card))
        return false;
    changed.range = chosen.firstRange;
    changed.time = chosen.firstTime.value_or(channel.time);
    family.LimitIndexes(changed);
    channel = changed;
    return true;
}

void SkipSenseChannels(const CardFamily& family, Card& card)
{
    const int half = HalfOf(card);
    for (int row = 0; row < half; ++row) {
        if (family.FunctionOf(card.channels[row]).isFourWire)
            card.channels[row + half].function = 0;
    }
}
