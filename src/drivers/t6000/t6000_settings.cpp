#include "drivers/t6000/t6000_settings.h"

namespace {

constexpr int LinesPerChannel = 6;
constexpr int EmptyLinesBehindSerial = 6;
constexpr int EmptyLinesBehindChannel = 3;

} // namespace

bool T6000Settings::HasSameTypes(const T6000Settings& other) const
{
    return std::ranges::equal(channels, other.channels, {}, &T6000ChannelInfo::type, &T6000ChannelInfo::type);
}

void T6000Settings::Read(LocalLinesReader& lines)
{
    int count = 0;
    lines.TakeNumbers(count);
    serial = lines.TakeText();
    lines.SkipLines(EmptyLinesBehindSerial);
    channels.clear();
    for (count = lines.LimitCount(count, LinesPerChannel); count > 0; --count) {
        lines.SkipLine();
        const QString type = lines.TakeText();
        channels.push_back({type, lines.TakeText()});
        lines.SkipLines(EmptyLinesBehindChannel);
    }
}

void T6000Settings::Write(LocalLinesWriter& lines) const
{
    lines.Line("%d,0,0,0,0,0,0,0,0,0", static_cast<int>(channels.size()));
    lines.Raw(ToCodePage(serial) + QByteArray(EmptyLinesBehindSerial + 1, '\n'));
    for (const T6000ChannelInfo& channel : channels)
        lines.Raw("0,0,0,0,0,0,0\n" + ToCodePage(channel.type) + '\n' + ToCodePage(channel.unit) +
                  QByteArray(EmptyLinesBehindChannel + 1, '\n'));
}
