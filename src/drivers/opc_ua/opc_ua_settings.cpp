#include "drivers/opc_ua/opc_ua_settings.h"

#include "common/numbers/numeric.h"
#include "common/numbers/stored_number.h"
#include "common/strings/hex_text.h"

#include <algorithm>

namespace {

constexpr int FormatVersion = 1;
constexpr int SpareDeviceLines = 4;
constexpr int SpareChannelLines = 4;
constexpr int LinesPerReadChannel = 10;
constexpr int LinesPerWriteChannel = 9;

void WriteTexts(LocalLinesWriter& writer, const QStringList& texts)
{
    for (const QString& text : texts)
        writer.HexLine(text);
    writer.Raw(QByteArray(SpareChannelLines, '\n'));
}

void TakeNode(LocalLinesReader& reader, OPCUAChannelInfo& channel)
{
    channel.nodeId = opcua::NodeId::Parse(reader.TakeHexText());
    reader.SkipLines(SpareChannelLines);
}

OPCUAChannelInfo TakeReadChannel(LocalLinesReader& reader)
{
    OPCUAChannelInfo channel;
    reader.TakeNumbers(channel.namespaceIndex, channel.outputKind, channel.trigger, channel.arrayDimensions,
                       channel.arrayLength, channel.rawLow, channel.rawHigh, channel.scaledLow, channel.scaledHigh,
                       channel.decimals);
    channel.invalidData.ReadInputs(reader);
    channel.name = reader.TakeHexText();
    channel.tag = reader.TakeHexText();
    channel.unit = reader.TakeHexText();
    TakeNode(reader, channel);
    return channel;
}

OPCUAChannelInfo TakeWriteChannel(LocalLinesReader& reader)
{
    OPCUAChannelInfo channel;
    reader.TakeNumbers(channel.outputKind, channel.namespaceIndex);
    channel.invalidData.ReadOutputs(reader);
    channel.name = reader.TakeHexText();
    channel.tag = reader.TakeHexText();
    TakeNode(reader, channel);
    return channel;
}

} // namespace

int OPCUAChannelInfo::ValueCount() const
{
    return static_cast<int>(ExpandChannelNames({{name, arrayDimensions, arrayLength}}).size());
}

float OPCUAChannelInfo::Scale(float raw) const
{
    if (rawHigh == rawLow)
        return raw;
    const double factor = (scaledHigh - scaledLow) / (rawHigh - rawLow);
    return static_cast<float>(std::clamp((raw - rawLow) * factor + scaledLow, -LargestFloat, LargestFloat));
}

void OPCUAChannelInfo::SetPath(const QString& newTag, int newNamespaceIndex)
{
    if (tag == newTag && namespaceIndex == newNamespaceIndex)
        return;
    tag = newTag;
    namespaceIndex = newNamespaceIndex;
    nodeId = {};
}

std::vector<ChannelName> NamesOf(const OPCUAChannels& channels)
{
    std::vector<ChannelName> names;
    for (const OPCUAChannelInfo& channel : channels)
        names.push_back({channel.name, channel.arrayDimensions, channel.arrayLength});
    return names;
}

QStringList TagsOf(const OPCUAChannels& channels)
{
    QStringList tags;
    for (const OPCUAChannelInfo& channel : channels)
        tags += channel.tag;
    return tags;
}

void OPCUADeviceInfo::Read(LocalLinesReader& reader)
{
    access.serverUrl = reader.TakeHexText();
    int version = 0;
    int readCount = 0;
    int writeCount = 0;
    reader.TakeNumbers(version, readCount, writeCount, reservedWord, access.reconnectInterval, access.loginMethod);
    scriptFile = reader.TakeText();
    access.userName = UnscrambleFromHex(reader.TakeLine());
    access.password = UnscrambleFromHex(reader.TakeLine());
    const QString uris = reader.TakeHexText();
    namespaces = uris.isEmpty() ? QStringList() : uris.split(u'\n');
    reader.SkipLines(SpareDeviceLines);
    for (int left = reader.LimitCount(readCount, LinesPerReadChannel); left > 0; --left)
        readChannels.push_back(TakeReadChannel(reader));
    for (int left = reader.LimitCount(writeCount, LinesPerWriteChannel); left > 0; --left)
        writeChannels.push_back(TakeWriteChannel(reader));
    invalidData.ReadInputs(reader);
    invalidData.ReadOutputs(reader);
}

void OPCUADeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.HexLine(access.serverUrl);
    writer.Line("%d,%d,%d,%d,%d,%d,0,0,0,0,0,0", FormatVersion, static_cast<int>(readChannels.size()),
                static_cast<int>(writeChannels.size()), reservedWord, access.reconnectInterval, access.loginMethod);
    writer.TextLine(scriptFile);
    writer.TextLine(ScrambleToHex(access.userName));
    writer.TextLine(ScrambleToHex(access.password));
    writer.HexLine(namespaces.join(u'\n'));
    writer.EmptyLines(SpareDeviceLines);
    for (const OPCUAChannelInfo& channel : readChannels) {
        writer.Raw(FormatBytes("%d,%d,%d,%d,%d,%s,%s,%s,%s,%d,0,0,0,0\n", channel.namespaceIndex, channel.outputKind,
                               channel.trigger, channel.arrayDimensions, channel.arrayLength,
                               StoredNumber(channel.rawLow), StoredNumber(channel.rawHigh),
                               StoredNumber(channel.scaledLow), StoredNumber(channel.scaledHigh), channel.decimals));
        channel.invalidData.WriteInputs(writer);
        WriteTexts(writer, {channel.name, channel.tag, channel.unit, channel.nodeId.ToString()});
    }
    for (const OPCUAChannelInfo& channel : writeChannels) {
        writer.Raw(FormatBytes("%d,%d,0,0,0,0\n", channel.outputKind, channel.namespaceIndex));
        channel.invalidData.WriteOutputs(writer);
        WriteTexts(writer, {channel.name, channel.tag, channel.nodeId.ToString()});
    }
    invalidData.WriteInputs(writer);
    invalidData.WriteOutputs(writer);
}
