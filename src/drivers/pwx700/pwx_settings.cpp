#include "drivers/pwx700/pwx_settings.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/hex_text.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/channel_names.h"
#include "drivers/kit/local_lines.h"

namespace {

constexpr int ReservedLines = 5;
constexpr int LinesBehindRecord = 3;
constexpr int LinesPerDevice = 3;
constexpr int LinesPerChannel = 7;

void WriteTexts(LocalLinesWriter& writer, std::initializer_list<QString> texts)
{
    for (QString text : texts)
        writer.Raw(ToStoredText(text.replace('\n', ' ').replace('\r', ' ')) + '\n');
}

void ReadTexts(LocalLinesReader& reader, std::initializer_list<QString*> texts)
{
    for (QString* text : texts)
        *text = reader.TakeText();
}

void SkipLineFeeds(LocalLinesReader& reader, int count)
{
    for (int line = 0; line < count; ++line)
        reader.SkipLine();
}

PWXChannelInfo ReadChannel(LocalLinesReader& reader)
{
    PWXChannelInfo channel;
    const QByteArray line = reader.TakeLine();
    NumberScanner numbers(line);
    if (numbers.ReadHex(channel.code) && numbers.ReadNext(channel.decimals))
        numbers.ReadNext(channel.isTrigger);
    ReadTexts(reader, {&channel.name, &channel.otherName, &channel.description, &channel.programName,
                       &channel.identifier, &channel.unit});
    SkipLineFeeds(reader, LinesBehindRecord);
    return channel;
}

PWXDifference Compare(const PWXChannelInfo& first, const PWXChannelInfo& second, bool layoutOnly)
{
    if (first.identifier != second.identifier)
        return PWXDifference::Layout;
    if (layoutOnly)
        return PWXDifference::None;
    if (first.otherName != second.otherName || first.name != second.name)
        return PWXDifference::Layout;
    return first.decimals != second.decimals || first.unit != second.unit ? PWXDifference::Attributes
                                                                          : PWXDifference::None;
}

} // namespace

std::vector<PWXChannelInfo> PWXConfig::Channels() const
{
    std::vector<PWXChannelInfo> channels;
    for (const PWXDeviceInfo& device : devices)
        channels.insert(channels.end(), device.channels.begin(), device.channels.end());
    return channels;
}

QStringList PWXConfig::ChannelNames() const
{
    QStringList names;
    for (const PWXChannelInfo& channel : Channels())
        names += channel.programName;
    return MakeUniqueChannelNames(names);
}

int PWXConfig::ChannelCount() const
{
    std::size_t count = 0;
    for (const PWXDeviceInfo& device : devices)
        count += device.channels.size();
    return static_cast<int>(count);
}

const PWXChannelInfo* PWXConfig::Find(const QString& identifier) const
{
    for (const PWXDeviceInfo& device : devices) {
        const auto found = std::ranges::find(device.channels, identifier, &PWXChannelInfo::identifier);
        if (found != device.channels.end())
            return &*found;
    }
    return nullptr;
}

void PWXConfig::TakeLayout(const PWXConfig& fresh)
{
    int nextNumber = 1;
    for (const PWXChannelInfo& channel : Channels()) {
        bool isNumber = false;
        const int number = channel.programName.toInt(&isNumber);
        nextNumber = isNumber ? std::max(nextNumber, number + 1) : nextNumber;
    }
    std::vector<PWXDeviceInfo> taken = fresh.devices;
    for (PWXDeviceInfo& device : taken) {
        for (PWXChannelInfo& channel : device.channels) {
            const PWXChannelInfo* const known = Find(channel.identifier);
            channel.programName = known ? known->programName : QString::number(nextNumber++);
            channel.isTrigger = known && known->isTrigger;
        }
    }
    devices = std::move(taken);
    serial = fresh.serial;
}

void PWXConfig::Write(LocalLinesWriter& writer) const
{
    const PWXLogin::Texts texts = login.Get();
    writer.Raw(FormatBytes("%d,%d\n", devices.size(), spareWord));
    writer.Raw(ScrambleToHex(texts.userName) + '\n' + ScrambleToHex(texts.password) + '\n');
    WriteTexts(writer, {triggerScript});
    writer.Raw(QByteArray(ReservedLines, '\n'));
    for (const PWXDeviceInfo& device : devices) {
        writer.Raw(FormatBytes("%d,%d,%d,%f, 0,0,0,0,0,0\n", device.channels.size(), device.firstWord,
                               device.secondWord, device.real));
        WriteTexts(writer, {device.identifier, device.name});
        writer.Raw(QByteArray(LinesBehindRecord, '\n'));
        for (const PWXChannelInfo& channel : device.channels) {
            writer.Raw(FormatBytes("%x,%d,%d,0,0\n", channel.code, channel.decimals, int{channel.isTrigger}));
            WriteTexts(writer, {channel.name, channel.otherName, channel.description, channel.programName,
                                channel.identifier, channel.unit});
            writer.Raw(QByteArray(LinesBehindRecord, '\n'));
        }
    }
}

void PWXConfig::Read(LocalLinesReader& reader)
{
    int deviceCount = 0;
    reader.TakeNumbers(deviceCount, spareWord);
    const QString userName = UnscrambleFromHex(reader.TakeLine());
    login.Set({userName, UnscrambleFromHex(reader.TakeLine())});
    triggerScript = reader.TakeText();
    SkipLineFeeds(reader, ReservedLines);
    for (int count = reader.LimitCount(deviceCount, LinesPerDevice); count > 0; --count) {
        PWXDeviceInfo& device = devices.emplace_back();
        int channelCount = 0;
        reader.TakeNumbers(channelCount, device.firstWord, device.secondWord, device.real);
        ReadTexts(reader, {&device.identifier, &device.name});
        SkipLineFeeds(reader, LinesBehindRecord);
        for (int left = reader.LimitCount(channelCount, LinesPerChannel); left > 0; --left)
            device.channels.push_back(ReadChannel(reader));
    }
}

PWXDifference PWXCompareConfig(const PWXConfig& first, const PWXConfig& second, bool layoutOnly)
{
    if (first.devices.size() != second.devices.size())
        return PWXDifference::Layout;
    for (std::size_t i = 0; i < first.devices.size(); ++i) {
        const PWXDeviceInfo& one = first.devices[i];
        const PWXDeviceInfo& other = second.devices[i];
        if (one.channels.size() != other.channels.size() || (!layoutOnly && one.name != other.name))
            return PWXDifference::Layout;
        for (std::size_t channel = 0; channel < one.channels.size(); ++channel) {
            const PWXDifference difference = Compare(one.channels[channel], other.channels[channel], layoutOnly);
            if (difference != PWXDifference::None)
                return difference;
        }
    }
    return PWXDifference::None;
}
