#include "drivers/umb/umb_discovery.h"

#include "drivers/umb/umb_frame.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

#include <QtEndian>

namespace {

// What can be asked about a device.
constexpr char ChannelCountOption = 0x15;
constexpr char ChannelListOption = 0x16;
constexpr char ChannelOption = 0x30;

constexpr int NameSize = 20;
constexpr int UnitSize = 15;
constexpr qsizetype FirstPart = 9;

/// The payload behind a good status; nothing without a sound reply.
std::optional<QByteArray> Ask(int index, int deviceClass, UMBCommand command, const QByteArray& payload = {})
{
    FlushDeviceInput(index);
    WriteDeviceBytes(index, MakeUMBFrame(deviceClass, GetDevice(index).secAddress, command, payload), true);
    std::optional<QByteArray> received = ReadDeviceExactly(index, FirstPart);
    if (!received)
        return std::nullopt;
    UMBReply reply = ReadUMBReply(*received, command);
    if (reply.state == UMBReplyState::Incomplete && reply.size > FirstPart) {
        const std::optional<QByteArray> rest = ReadDeviceExactly(index, reply.size - FirstPart);
        *received += rest.value_or(QByteArray());
        reply = ReadUMBReply(*received, command);
    }
    if (reply.state != UMBReplyState::Complete || reply.payload.front() != UMBStatusOk)
        return std::nullopt;
    return reply.payload.sliced(1).toByteArray();
}

std::optional<QByteArray> AskAbout(int index, int deviceClass, const QByteArray& question)
{
    const std::optional<QByteArray> answer = Ask(index, deviceClass, UMBCommand::DeviceInformation, question);
    return answer && answer->startsWith(question.front()) ? std::optional(answer->mid(1)) : std::nullopt;
}

UMBChannelInfo ReadChannel(int index, int deviceClass, int number)
{
    UMBChannelInfo channel{.number = number};
    const std::optional<QByteArray> answer = AskAbout(index, deviceClass, ChannelOption + MakeUMBWord(number));
    if (!answer)
        return channel;
    UMBPayloadReader reader(*answer);
    if (reader.Word() != number)
        return channel;
    channel.name = reader.Text(NameSize);
    channel.unit = reader.Text(UnitSize);
    reader.Byte();
    channel.dataType = reader.Byte();
    return channel;
}

} // namespace

bool DoesUMBAnswer(int index, int deviceClass)
{
    return Ask(index, deviceClass, UMBCommand::Status).has_value();
}

std::optional<UMBDeviceSettings> DiscoverUMBChannels(int index, int deviceClass)
{
    const std::optional<QByteArray> counts = AskAbout(index, deviceClass, QByteArray(1, ChannelCountOption));
    if (!counts)
        return std::nullopt;
    UMBPayloadReader countReader(*counts);
    countReader.Word();
    const int blocks = countReader.Byte();

    UMBDeviceSettings found;
    found.deviceClass = deviceClass;
    bool hasList = false;
    // Some sensors count their blocks from 0 and some from 1.
    for (int block = 0; block <= blocks; ++block) {
        const std::optional<QByteArray> list =
            AskAbout(index, deviceClass, QByteArray(1, ChannelListOption) + static_cast<char>(block));
        if (!list)
            continue;
        UMBPayloadReader reader(*list);
        if (reader.Byte() != block)
            continue;
        hasList = true;
        for (int left = reader.Byte(); left > 0 && reader.Left() >= 2; --left)
            found.channels.push_back(ReadChannel(index, deviceClass, reader.Word()));
    }
    return hasList ? std::optional(found) : std::nullopt;
}
