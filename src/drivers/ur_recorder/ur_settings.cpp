#include "drivers/ur_recorder/ur_settings.h"

#include "common/numbers/numeric.h"
#include "common/strings/hex_text.h"

namespace {

constexpr int MostChannels = 99;
constexpr std::array<const char*, UR10000Settings::MostMathChannels> MathNames{
    "0A", "0B", "0C", "0D", "0E", "0F", "0G", "0J", "0K", "0M", "0N", "0P",
    "1A", "1B", "1C", "1D", "1E", "1F", "1G", "1J", "1K", "1M", "1N", "1P"};

} // namespace

int UR10000Settings::MathChannelsFor(int channels)
{
    constexpr int MostOfSmallModel = 6;
    return std::min(channels > MostOfSmallModel ? channels : 2 * channels, MostMathChannels);
}

QStringList UR10000Settings::ChannelNames() const
{
    QStringList names;
    for (int channel = 1; channel <= channelCount; ++channel)
        names += Format("%02d", channel);
    for (int channel = 0; channel < mathChannelCount; ++channel)
        names += MathNames[channel];
    return names;
}

void UR10000Settings::Read(LocalLinesReader& lines)
{
    lines.TakeNumbers(channelCount, mathChannelCount);
    channelCount = std::clamp(channelCount, 0, MostChannels);
    mathChannelCount = std::clamp(mathChannelCount, 0, MostMathChannels);
    lines.SkipLine();
    userName = UnscrambleFromHex(lines.TakeLine());
    password = UnscrambleFromHex(lines.TakeLine());
    int listCount = 0;
    lines.TakeNumbers(listCount, listExtra);
    const QByteArrayList list = lines.TakeLine().split(';');
    for (int entry = 0; entry < std::min(listCount, mathChannelCount); ++entry)
        mathList[entry] = LeadingInt(list.value(entry));
}

void UR10000Settings::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,%d,0,0,0", channelCount, mathChannelCount);
    lines.TextLine("LOGIN:");
    lines.Line("%s", ScrambleToHex(userName));
    lines.Line("%s", ScrambleToHex(password));
    lines.Line("%d,%d,0,0,0", mathChannelCount, listExtra);
    QString list;
    for (int entry = 0; entry < mathChannelCount; ++entry)
        list += Format("%d;", mathList[entry]);
    lines.TextLine(list);
    lines.EmptyLines(2);
}
