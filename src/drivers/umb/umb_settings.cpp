#include "drivers/umb/umb_settings.h"

#include "common/format.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

namespace {

constexpr int LinesPerChannel = 5;
constexpr int EmptyLinesPerChannel = 2;

} // namespace

std::vector<UMBChannelInfo> UMBDeviceSettings::PickedChannels() const
{
    std::vector<UMBChannelInfo> picked;
    std::ranges::copy_if(channels, std::back_inserter(picked), &UMBChannelInfo::isPicked);
    return picked;
}

bool UMBDeviceSettings::HasSameChannels(const UMBDeviceSettings& other) const
{
    return std::ranges::equal(channels, other.channels, {}, &UMBChannelInfo::number, &UMBChannelInfo::number);
}

void UMBDeviceSettings::TakeChannels(const UMBDeviceSettings& fresh)
{
    const std::vector<UMBChannelInfo> picked = PickedChannels();
    channels = fresh.channels;
    for (UMBChannelInfo& channel : channels)
        channel.isPicked = std::ranges::count(picked, channel.number, &UMBChannelInfo::number) > 0;
}

void UMBDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,0,0,0,0,0", channels.size(), deviceClass);
    for (const UMBChannelInfo& channel : channels) {
        writer.Raw(FormatBytes("%d,%d,%d,0,0,0\n", channel.number, channel.dataType, int{channel.isPicked}));
        writer.Raw(ToStoredText(channel.name) + '\n' + ToStoredText(channel.unit) + '\n');
        writer.Raw(QByteArray(EmptyLinesPerChannel, '\n'));
    }
}

void UMBDeviceSettings::Read(LocalLinesReader& reader)
{
    int channelCount = 0;
    reader.TakeNumbers(channelCount, deviceClass);
    deviceClass = std::clamp(deviceClass, 0, LastClass);
    for (int left = reader.LimitCount(channelCount, LinesPerChannel); left > 0; --left) {
        UMBChannelInfo& channel = channels.emplace_back();
        reader.TakeNumbers(channel.number, channel.dataType, channel.isPicked);
        channel.name = reader.TakeText();
        channel.unit = reader.TakeText();
        for (int line = 0; line < EmptyLinesPerChannel; ++line)
            reader.SkipLine();
    }
}
