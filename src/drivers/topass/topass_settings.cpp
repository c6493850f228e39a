#include "drivers/topass/topass_settings.h"

#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

namespace {

/// A decoded unit may hold a line end, which would shift all that follows.
QByteArray StoredLine(const QString& text)
{
    return ToStoredText(text).replace('\r', ' ').replace('\n', ' ') + '\n';
}

} // namespace

int ToPassDeviceList::ChannelCount() const
{
    std::size_t count = 0;
    for (const ToPassDeviceInfo& device : devices)
        count += device.channels.size();
    return static_cast<int>(count);
}

void ToPassDeviceList::Write(LocalLinesWriter& writer) const
{
    writer.Raw(FormatBytes("%d,0,0,0,0,0\n", devices.size()));
    for (const ToPassDeviceInfo& device : devices) {
        writer.Raw(StoredLine(device.name) + FormatBytes("%d,0\n", device.channels.size()));
        for (const ToPassChannelInfo& channel : device.channels)
            writer.Raw(StoredLine(channel.name) + StoredLine(channel.unit) + "0,0\n");
    }
}

void ToPassDeviceList::Read(LocalLinesReader& reader)
{
    int deviceCount = 0;
    reader.TakeNumbers(deviceCount);
    for (int device = reader.LimitCount(deviceCount, 2); device > 0; --device) {
        ToPassDeviceInfo& info = devices.emplace_back();
        info.name = reader.TakeText();
        int channelCount = 0;
        reader.TakeNumbers(channelCount);
        for (int channel = reader.LimitCount(channelCount, 3); channel > 0; --channel) {
            const QString name = reader.TakeText();
            info.channels.push_back({name, reader.TakeText()});
            reader.SkipLine();
        }
    }
}
