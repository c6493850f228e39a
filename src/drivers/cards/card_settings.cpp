#include "drivers/cards/card_settings.h"

namespace {

constexpr int NumbersPerSlot = 100;
constexpr int LinesPerPort = 8;
constexpr int PortCount = 4;

/// The last choice and that of a card without inputs leave all ports to outputs.
bool HasInputs(int portUse)
{
    return portUse > 0 && portUse <= PortCount;
}

} // namespace

int DigitalInputBits(int portUse)
{
    return HasInputs(portUse) ? (PortCount + 1 - portUse) * LinesPerPort : 0;
}

int DigitalOutputBits(int portUse)
{
    return PortCount * LinesPerPort - DigitalInputBits(portUse);
}

QStringList PortUseTexts()
{
    return {"Do not use", "32 inputs", "24 inputs / 8 outputs", "16 inputs / 16 outputs", "8 inputs / 24 outputs",
            "32 outputs"};
}

std::vector<CardInput> ListCardInputs(std::span<const Card> cards)
{
    std::vector<CardInput> inputs;
    for (int slot = 0; slot < std::ssize(cards); ++slot) {
        const Card& card = cards[slot];
        const int firstNumber = (slot + 1) * NumbersPerSlot;
        for (const CardChannel& channel : card.channels)
            inputs.push_back({.slot = slot, .channel = &channel, .name = QString::number(channel.number)});
        if (card.counter.enabled != 0)
            inputs.push_back({.kind = CardInput::Kind::Counter,
                              .slot = slot,
                              .name = QString::number(firstNumber + CardCounter::ChannelNumber)});
        for (int line = 0; line < DigitalInputBits(card.portUse); ++line)
            inputs.push_back({.kind = CardInput::Kind::DigitalLine,
                              .slot = slot,
                              .line = line,
                              .name = Format("D%d", firstNumber + line + 1)});
    }
    return inputs;
}
