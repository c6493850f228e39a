#include "drivers/s7/s7_settings.h"

#include "common/strings/stored_text.h"

#include <array>

namespace {

constexpr int SpareLines = 2;
constexpr int LinesPerReadChannel = 5;
constexpr int LinesPerWriteChannel = 4;

std::optional<S7Area> AreaOf(char letter)
{
    const qsizetype position = QByteArrayView("EAMD").indexOf(letter);
    return letter && position >= 0 ? std::optional(static_cast<S7Area>(position)) : std::nullopt;
}

std::optional<S7DataType> TypeOf(char letter)
{
    switch (letter) {
    case ' ':
        return S7DataType::Bit;
    case 'B':
        return S7DataType::Byte;
    case 'W':
        return S7DataType::Word;
    case 'D':
        return S7DataType::DWord;
    default:
        return std::nullopt;
    }
}

} // namespace

int S7DataTypeSize(S7DataType type)
{
    if (type <= S7DataType::Byte)
        return 1;
    return type <= S7DataType::Word ? 2 : 4;
}

std::optional<s7::Place> S7ChannelInfo::PlaceInPlc() const
{
    constexpr int LongestString = 254;
    constexpr int StringHeader = 2;
    constexpr std::array Areas = {s7::Area::Inputs, s7::Area::Outputs, s7::Area::Flags, s7::Area::DataBlock};
    if (area < S7Area::Inputs || area > S7Area::DataBlock || type < S7DataType::Bit || type > S7DataType::String)
        return std::nullopt;
    const int length =
        type == S7DataType::String ? StringHeader + std::clamp(bitOrLength, 0, LongestString) : S7DataTypeSize(type);
    return s7::Place{Areas[static_cast<int>(area)], dataBlock, address, length};
}

QStringList S7DeviceInfo::ItemTags() const
{
    QStringList tags;
    for (const S7ChannelInfo& channel : readChannels)
        tags += channel.tag;
    return tags;
}

void S7DeviceInfo::Read(LocalLinesReader& reader)
{
    int readCount = 0;
    int writeCount = 0;
    int version = 0;
    reader.TakeNumbers(readCount, writeCount, cpuType, cpuSlot, protocol, mpiAddress, baudRate, version);
    if (version > 0) {
        triggerScript = reader.TakeText();
        ownAddress = reader.TakeText();
        reader.SkipLines(SpareLines);
    }
    // What a line lacks is as in the line before.
    S7ChannelInfo channel;
    for (int left = reader.LimitCount(readCount, LinesPerReadChannel); left > 0; --left) {
        channel.trigger = false;
        reader.TakeNumbers(channel.area, channel.address, channel.type, channel.bitOrLength, channel.x1, channel.y1,
                           channel.x2, channel.y2, channel.decimals, channel.dataBlock, channel.trigger);
        channel.decimals = std::clamp(channel.decimals, 0, S7ChannelInfo::MaxDecimals);
        channel.unit = reader.TakeText();
        channel.tag = reader.TakeText();
        reader.SkipLines(SpareLines);
        readChannels.push_back(channel);
    }
    channel = {};
    for (int left = reader.LimitCount(writeCount, LinesPerWriteChannel); left > 0; --left) {
        reader.TakeNumbers(channel.area, channel.address, channel.type, channel.bitOrLength, channel.dataBlock,
                           channel.x1, channel.y1, channel.x2, channel.y2, channel.isDigitalOutput);
        channel.tag = reader.TakeText();
        reader.SkipLines(SpareLines);
        writeChannels.push_back(channel);
    }
}

void S7DeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.Line("%d,%d,%d,%d,%d,%d,%d,1,0,0", static_cast<int>(readChannels.size()),
                static_cast<int>(writeChannels.size()), cpuType, cpuSlot, protocol, mpiAddress, baudRate);
    writer.TextLine(triggerScript);
    writer.TextLine(ownAddress);
    writer.EmptyLines(SpareLines);
    for (const S7ChannelInfo& channel : readChannels) {
        writer.Line("%d,%d,%d,%d,%g,%g,%g,%g,%d,%d,%d,0,0,0", channel.area, channel.address, channel.type,
                    channel.bitOrLength, channel.x1, channel.y1, channel.x2, channel.y2, channel.decimals,
                    channel.dataBlock, channel.trigger);
        writer.TextLine(channel.unit);
        writer.TextLine(channel.tag);
        writer.EmptyLines(SpareLines);
    }
    for (const S7ChannelInfo& channel : writeChannels) {
        writer.Line("%d,%d,%d,%d,%d,%g,%g,%g,%g,%d,0,0", channel.area, channel.address, channel.type,
                    channel.bitOrLength, channel.dataBlock, channel.x1, channel.y1, channel.x2, channel.y2,
                    channel.isDigitalOutput);
        writer.TextLine(channel.tag);
        writer.EmptyLines(SpareLines);
    }
}

S7Channels ParseS7Sequence(QByteArrayView text)
{
    constexpr int AddressField = 1;
    constexpr int SymbolField = 2;
    constexpr int LetterCount = 2;
    S7Channels channels;
    for (TextCursor cursor(text); !cursor.AtEnd();) {
        const QList<QByteArray> fields = cursor.TakeLine().split('\t');
        const QByteArray address = fields.value(AddressField);
        if (fields.size() <= SymbolField || address.size() <= LetterCount)
            continue;
        const std::optional<S7Area> area = AreaOf(address[0]);
        const std::optional<S7DataType> type = TypeOf(address[1]);
        S7ChannelInfo channel;
        const QByteArray numbers = address.mid(LetterCount);
        if (!area || !type || NumberScanner(numbers).ReadList('.', channel.address, channel.bitOrLength) == 0)
            continue;
        channel.area = *area;
        channel.type = *type;
        channel.tag = FromStoredText(fields[SymbolField]);
        channels.push_back(channel);
    }
    return channels;
}
