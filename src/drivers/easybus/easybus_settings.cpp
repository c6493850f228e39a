#include "drivers/easybus/easybus_settings.h"

#include "platform/code_page.h"

namespace {

// The lines behind a text, which are empty.
constexpr int SpareDeviceLines = 4;
constexpr int SpareChannelLines = 3;
constexpr int LinesPerChannel = 2 + SpareChannelLines;

} // namespace

bool EBDeviceSettings::IsSameModule(const EBDeviceSettings& other) const
{
    const auto measuresTheSame = [](const EBChannelInfo& a, const EBChannelInfo& b) {
        return a.type == b.type && a.unit == b.unit;
    };
    return serialNumber == other.serialNumber && hasLogger == other.hasLogger &&
           std::ranges::equal(channels, other.channels, measuresTheSame);
}

void EBDeviceSettings::Read(LocalLinesReader& reader)
{
    int count = 0;
    reader.TakeNumbers(count, hasLogger);
    idText = FromCodePage(reader.TakeLine());
    reader.SkipLines(SpareDeviceLines);
    channels.resize(reader.LimitCount(count, LinesPerChannel));
    for (EBChannelInfo& channel : channels) {
        reader.TakeNumbers(channel.type, channel.spare, channel.active, channel.unit);
        channel.name = FromCodePage(reader.TakeLine());
        reader.SkipLines(SpareChannelLines);
    }
}

void EBDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,0,0,0,0,0", static_cast<int>(channels.size()), hasLogger);
    writer.TextLine(idText);
    writer.EmptyLines(SpareDeviceLines);
    for (const EBChannelInfo& channel : channels) {
        writer.Raw(FormatBytes("%d,%d,%d,%d,0,0,0\n", channel.type, channel.spare, channel.active, channel.unit));
        writer.Raw(ToCodePage(channel.name) + QByteArray(1 + SpareChannelLines, '\n'));
    }
}
