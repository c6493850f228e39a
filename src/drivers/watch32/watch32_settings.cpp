#include "drivers/watch32/watch32_settings.h"

#include "common/strings/hex_text.h"
#include "drivers/kit/channel_names.h"

namespace {

constexpr int LinesPerChannel = 6;
constexpr QByteArrayView LoginKey = "LOGIN:";

} // namespace

QStringList Watch32Settings::ChannelNames() const
{
    QStringList names;
    for (const Watch32ChannelInfo& channel : channels)
        names += channel.name;
    return MakeUniqueChannelNames(names);
}

bool Watch32Settings::HasSameNames(const std::vector<Watch32ChannelInfo>& other) const
{
    return std::ranges::equal(channels, other, {}, &Watch32ChannelInfo::name, &Watch32ChannelInfo::name);
}

bool Watch32Settings::HasSameUnits(const std::vector<Watch32ChannelInfo>& other) const
{
    return std::ranges::none_of(channels, [&other](const Watch32ChannelInfo& channel) {
        const auto found = std::ranges::find(other, channel.replyKey, &Watch32ChannelInfo::replyKey);
        return found != other.end() && found->unit != channel.unit;
    });
}

void Watch32Settings::UpdateChannels(const std::vector<Watch32ChannelInfo>& fromStation)
{
    std::vector<Watch32ChannelInfo> updated = fromStation;
    for (std::size_t channel = 0; channel < std::min(updated.size(), channels.size()); ++channel)
        updated[channel].decimals = channels[channel].decimals;
    channels = std::move(updated);
}

void Watch32Settings::Read(LocalLinesReader& lines)
{
    int count = 0;
    lines.TakeNumbers(count);
    channels.clear();
    for (count = lines.LimitCount(count, LinesPerChannel); count > 0; --count) {
        Watch32ChannelInfo& channel = channels.emplace_back();
        lines.TakeNumbers(channel.decimals);
        channel.decimals = std::clamp(channel.decimals, 0, MostDecimals);
        channel.name = lines.TakeText();
        channel.tag = lines.TakeText();
        channel.unit = lines.TakeText();
        lines.SkipLines(2);
    }
    if (!lines.StartsWith(LoginKey))
        return;
    lines.SkipLine();
    user = UnscrambleFromHex(lines.TakeLine());
    password = UnscrambleFromHex(lines.TakeLine());
}

void Watch32Settings::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,0,0,0,0,0", static_cast<int>(channels.size()));
    for (const Watch32ChannelInfo& channel : channels) {
        lines.Line("%d,0,0", channel.decimals);
        for (const QString& text : {channel.name, channel.tag, channel.unit})
            lines.TextLine(text);
        lines.EmptyLines(2);
    }
    const Watch32Settings usual;
    if (user == usual.user && password == usual.password)
        return;
    lines.Line("%s", LoginKey);
    lines.Line("%s", ScrambleToHex(user));
    lines.Line("%s", ScrambleToHex(password));
}
