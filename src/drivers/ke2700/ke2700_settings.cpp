#include "drivers/ke2700/ke2700_settings.h"

namespace {

constexpr int FirstCard = 1;
constexpr float FilterWindow = 0.1f;
constexpr int LastTemperatureUnit = 2;

} // namespace

KE2700SetupInfo::KE2700SetupInfo(DeviceType deviceType) : type(deviceType)
{
    cards.front() = Family().MakeCard(0, FirstCard);
    averagingWindows.fill(FilterWindow);
}

const CardFamily& KE2700SetupInfo::Family() const
{
    return KE2700Family(type);
}

QStringList KE2700SetupInfo::ChannelNames() const
{
    QStringList names;
    for (const CardInput& input : ListCardInputs(cards))
        names += input.name;
    return names;
}

bool KE2700SetupInfo::HasInputs() const
{
    return Family().CountScannedChannels(cards) > 0 ||
           std::ranges::any_of(cards, [](const Card& card) { return card.counter.enabled != 0; });
}

void KE2700SetupInfo::Read(LocalLinesReader& reader)
{
    int slotCount = 0;
    int windowCount = 0;
    std::uint32_t optionWord = options.Raw();
    reader.TakeNumbers(slotCount, temperatureUnit, triggerDelay, optionWord, windowCount);
    temperatureUnit = std::clamp(temperatureUnit, 0, LastTemperatureUnit);
    options = Flags<KEOption>::FromRaw(optionWord);
    for (int slot = 0; slot < std::min(slotCount, SlotCount); ++slot)
        Family().ReadCard(reader, slot, cards[slot]);
    for (int window = 0; window < std::min(windowCount, WindowCount); ++window)
        reader.TakeNumbers(averagingWindows[window]);
}

void KE2700SetupInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%f,%d,%d,0,0,0,0", SlotCount, temperatureUnit, triggerDelay, options.Raw(), WindowCount);
    for (const Card& card : cards)
        Family().WriteCard(writer, card);
    for (const float window : averagingWindows)
        writer.Line("%f,0,0", window);
}
