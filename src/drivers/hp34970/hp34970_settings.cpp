#include "drivers/hp34970/hp34970_settings.h"

#include "common/strings/stored_text.h"

namespace {

constexpr int NumbersPerSlot = 100;
constexpr float ReservedFloat = 0.1f;

} // namespace

HPDeviceSettings::HPDeviceSettings(DeviceType deviceType) : type(deviceType)
{
    reservedFloats.fill(ReservedFloat);
}

const CardFamily& HPDeviceSettings::Family() const
{
    return HP34970Family(type);
}

QString HPDeviceSettings::NameOfInput(int number) const
{
    const int digits = type == DeviceType::Model34980A ? 3 : 2;
    return Format("%d%0*d", number / NumbersPerSlot, digits, number % NumbersPerSlot);
}

QStringList HPDeviceSettings::ChannelNames() const
{
    QStringList names;
    for (int slot = 0; slot < UsedSlots; ++slot) {
        for (int position = 1; position <= std::ssize(cards[slot].channels); ++position)
            names += NameOfInput((slot + 1) * NumbersPerSlot + position);
    }
    return names;
}

void HPDeviceSettings::Read(LocalLinesReader& reader)
{
    int slotCount = 0;
    int floatCount = 0;
    int commandCount = 0;
    reader.TakeNumbers(slotCount, reservedA, reservedB, reservedC, floatCount, commandCount);
    for (int slot = 0; slot < std::min(slotCount, SlotCount); ++slot)
        Family().ReadCard(reader, slot, cards[slot]);
    for (int position = 0; position < std::min<int>(floatCount, std::ssize(reservedFloats)); ++position)
        reader.TakeNumbers(reservedFloats[position]);
    additionalCommands.clear();
    for (int count = reader.LimitCount(commandCount, 1); count > 0; --count)
        additionalCommands += reader.TakeText();
}

void HPDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%f,%d,%d,%d,0,0,0", SlotCount, reservedA, reservedB, reservedC,
                static_cast<int>(reservedFloats.size()), static_cast<int>(additionalCommands.size()));
    for (const Card& card : cards)
        Family().WriteCard(writer, card);
    for (const float value : reservedFloats)
        writer.Raw(FormatBytes("%f,0,0\n", value));
    for (QString command : additionalCommands)
        writer.Raw(ToStoredText(command.replace('\r', ' ').replace('\n', ' ')) + '\n');
}
