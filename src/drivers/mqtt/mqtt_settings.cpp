#include "drivers/mqtt/mqtt_settings.h"

#include "common/numbers/numeric.h"
#include "common/numbers/stored_number.h"
#include "common/strings/hex_text.h"
#include "common/strings/string_lists.h"
#include "drivers/kit/local_lines.h"

#include <algorithm>

namespace {

constexpr int FormatVersion = 1;
constexpr int LinesPerChannel = 8;
constexpr int SpareDeviceLines = 4;
constexpr int SpareReadLines = 3;
constexpr int SpareWriteLines = 4;

void WriteNameAndSource(LocalLinesWriter& writer, const MQTTChannelInfo& channel)
{
    for (const QString& text : {channel.name, channel.topic, channel.item})
        writer.HexLine(text);
}

void TakeNameAndSource(LocalLinesReader& reader, MQTTChannelInfo& channel)
{
    for (QString* text : {&channel.name, &channel.topic, &channel.item})
        *text = reader.TakeHexText();
}

} // namespace

float MQTTChannelInfo::Scale(float raw) const
{
    if (y1 == x1)
        return raw;
    return static_cast<float>(std::clamp((raw - x1) * ((y2 - x2) / (y1 - x1)) + x2, -LargestFloat, LargestFloat));
}

void MQTTDeviceSettings::Read(LocalLinesReader& reader)
{
    access.brokerUrl = reader.TakeHexText();
    int version = 0;
    int readCount = 0;
    int writeCount = 0;
    bool acceptsAnyCertificate = false;
    reader.TakeNumbers(version, readCount, writeCount, storedValue2, storedValue1, acceptsAnyCertificate);
    access.verifyCertificate = !acceptsAnyCertificate;
    scriptText = reader.TakeText();
    access.userName = UnscrambleFromHex(reader.TakeLine());
    access.password = UnscrambleFromHex(reader.TakeLine());
    access.caFile = reader.TakeHexText();
    reader.SkipLines(SpareDeviceLines);

    // A number that is missing keeps the value of the channel before.
    MQTTChannelInfo channel;
    for (int left = reader.LimitCount(readCount, LinesPerChannel); left > 0; --left) {
        reader.TakeNumbers(channel.type, channel.trigger, channel.arraySize1, channel.arraySize2, channel.x1,
                           channel.y1, channel.x2, channel.y2, channel.decimals, channel.timeout);
        TakeNameAndSource(reader, channel);
        channel.unit = reader.TakeHexText();
        reader.SkipLines(SpareReadLines);
        readChannels.push_back(channel);
    }
    channel = {.type = channel.type};
    for (int left = reader.LimitCount(writeCount, LinesPerChannel); left > 0; --left) {
        reader.TakeNumbers(channel.type);
        TakeNameAndSource(reader, channel);
        reader.SkipLines(SpareWriteLines);
        writeChannels.push_back(channel);
    }
}

void MQTTDeviceSettings::Write(LocalLinesWriter& writer) const
{
    writer.HexLine(access.brokerUrl);
    writer.Line("%d,%d,%d,%d,%d,%d,0,0,0,0,0", FormatVersion, static_cast<int>(readChannels.size()),
                static_cast<int>(writeChannels.size()), storedValue2, storedValue1, access.verifyCertificate ? 0 : 1);
    writer.TextLine(scriptText);
    writer.TextLine(ScrambleToHex(access.userName));
    writer.TextLine(ScrambleToHex(access.password));
    writer.HexLine(access.caFile);
    writer.EmptyLines(SpareDeviceLines);

    for (const MQTTChannelInfo& channel : readChannels) {
        writer.Raw(FormatBytes("%d,%d,%d,%d,%s,%s,%s,%s,%d,%d,0,0,0,0\n", static_cast<int>(channel.type),
                               channel.trigger, channel.arraySize1, channel.arraySize2, StoredNumber(channel.x1),
                               StoredNumber(channel.y1), StoredNumber(channel.x2), StoredNumber(channel.y2),
                               channel.decimals, channel.timeout));
        WriteNameAndSource(writer, channel);
        writer.HexLine(channel.unit);
        writer.Raw(QByteArray(SpareReadLines, '\n'));
    }
    for (const MQTTChannelInfo& channel : writeChannels) {
        writer.Raw(FormatBytes("%d,0,0,0,0\n", static_cast<int>(channel.type)));
        WriteNameAndSource(writer, channel);
        writer.Raw(QByteArray(SpareWriteLines, '\n'));
    }
}

QStringList MQTTDeviceSettings::Topics() const
{
    QStringList topics;
    for (const MQTTChannelInfo& channel : readChannels)
        AddUniqueString(topics, channel.topic);
    return topics;
}

QStringList MQTTDeviceSettings::ChannelNames() const
{
    return ExpandChannelNames(NamesOf(readChannels));
}

std::vector<ChannelName> NamesOf(const MQTTChannels& channels)
{
    std::vector<ChannelName> names;
    for (const MQTTChannelInfo& channel : channels)
        names.push_back({channel.name, channel.arraySize1, channel.arraySize2});
    return names;
}
