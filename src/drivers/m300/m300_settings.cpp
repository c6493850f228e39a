#include "drivers/m300/m300_settings.h"

#include <cmath>

namespace {

constexpr int MultimeterCard = 1;
constexpr int MultimeterModule = 3065;
constexpr float DefaultWindow = 0.1f;
constexpr float LongestDelay = 3600;

} // namespace

M300SetupInfo::M300SetupInfo(DeviceType)
{
    cards[0].type = MultimeterCard;
    averagingWindows.fill(DefaultWindow);
}

QStringList M300SetupInfo::ChannelNames() const
{
    QStringList names;
    for (const CardInput& input : ListCardInputs(cards))
        names += input.name;
    return names;
}

void M300SetupInfo::Read(LocalLinesReader& reader)
{
    int slotCount = 0;
    int windowCount = 0;
    reader.TakeNumbers(slotCount, temperatureUnit, triggerDelay, options, windowCount);
    triggerDelay = std::isfinite(triggerDelay) ? std::clamp(triggerDelay, 0.0f, LongestDelay) : 0;
    for (int slot = 0; slot < std::min(slotCount, SlotCount); ++slot)
        M300Family().ReadCard(reader, slot, cards[slot]);
    for (int window = 0; window < std::min<int>(windowCount, std::ssize(averagingWindows)); ++window)
        reader.TakeNumbers(averagingWindows[window]);
}

void M300SetupInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%f,%d,%d,0,0,0,0", SlotCount, temperatureUnit, triggerDelay, options,
                static_cast<int>(averagingWindows.size()));
    for (const Card& card : cards)
        M300Family().WriteCard(writer, card);
    for (const float window : averagingWindows)
        writer.Line("%f,0,0", window);
}

int M300CardTypeFromModel(int module)
{
    return module == MultimeterModule ? MultimeterCard : M300Family().TypeOfModel(QByteArray::number(module));
}
