#include "drivers/tr7/tr7_settings.h"

#include "drivers/kit/channel_names.h"

namespace {

struct TR7Kind {
    int code;
    const char* name;
    const char* unit;
};

constexpr TR7Kind Kinds[] = {
    {0, "Temperature", "S/N"}, {13, "Temperature", "°C"}, {14, "Temperature", "°F"},
    {208, "Humidity", "%"},    {209, "HP Humidity", "%"}, {TR7ChannelInfo::Battery, "Battery level", "V"},
};

TR7Kind KindOf(int code)
{
    const auto* const kind = std::ranges::find(Kinds, code, &TR7Kind::code);
    return kind == std::end(Kinds) ? TR7Kind{code, "Temperature", ""} : *kind;
}

constexpr int LinesPerChannel = 4;
constexpr unsigned SerialValueMask = 0xFFFFFF;

} // namespace

QStringList TR7DeviceInfo::ChannelNames() const
{
    QStringList names;
    for (const TR7ChannelInfo& channel : channels)
        names += channel.name;
    if (serialChannel)
        names += TR7SerialChannelName;
    return MakeUniqueChannelNames(names);
}

bool TR7DeviceInfo::HasSameChannels(const std::vector<TR7ChannelInfo>& other) const
{
    return std::ranges::equal(channels, other, [](const TR7ChannelInfo& first, const TR7ChannelInfo& second) {
        return first.kind == second.kind && first.name == second.name;
    });
}

void TR7DeviceInfo::Read(LocalLinesReader& lines)
{
    int count = 0;
    int keySwitch = 0;
    int textLength = 0;
    int serialSwitch = 0;
    lines.TakeNumbers(count, interval, keySwitch, textLength, serialSwitch);
    interval = std::max(interval, 1);
    keyDisabled = keySwitch != 0;
    serialChannel = serialSwitch != 0;
    if (textLength != 0)
        setupText = lines.TakeText();
    channels.clear();
    for (count = lines.LimitCount(count, LinesPerChannel); count > 0; --count) {
        TR7ChannelInfo& channel = channels.emplace_back();
        channel.name = lines.TakeText();
        lines.SkipLines(2);
        lines.TakeNumbers(channel.kind, channel.reserved);
    }
}

void TR7DeviceInfo::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,%d,%d,%d,%d,0,0,0,0,0", static_cast<int>(channels.size()), interval, int{keyDisabled},
               static_cast<int>(setupText.size()), int{serialChannel});
    if (!setupText.isEmpty())
        lines.TextLine(setupText);
    for (const TR7ChannelInfo& channel : channels) {
        lines.Raw(ToCodePage(channel.name) + "\n\n\n");
        lines.Line("%d,%d,0,0,0", channel.kind, channel.reserved);
    }
}

QString TR7KindName(int kind)
{
    return KindOf(kind).name;
}

QString TR7KindUnit(int kind)
{
    return KindOf(kind).unit;
}

float TR7SerialValue(const QString& serialNumber)
{
    return static_cast<float>(serialNumber.toULongLong(nullptr, 16) & SerialValueMask);
}
