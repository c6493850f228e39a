#include "drivers/kit/recorder/channel_list.h"

#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_messages.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/texts.h"
#include "platform/code_page.h"

namespace {

constexpr int LongestLine = 80;
constexpr int UnitLength = 6;
constexpr char SkippedMark = 'S';
constexpr char LastMark = 'E';
constexpr int LastMarkColumn = 1;

QByteArrayView WithoutLineEnd(QByteArrayView line)
{
    return line.first(std::ranges::find_if(line, [](char c) { return c == '\r' || c == '\n'; }) - line.begin());
}

QString UnitOf(QByteArrayView text)
{
    // The recorders have characters of their own for the degree sign and for "micro".
    QByteArray unit = text.toByteArray().replace('\xE1', '\xB0').replace('\xE3', '\xB5');
    while (unit.endsWith(' '))
        unit.chop(1);
    if (unit == " C" || unit.startsWith("?C"))
        unit.replace(0, 1, "\xB0");
    return FromCodePage(unit);
}

} // namespace

std::optional<QByteArray> AskStatusLine(int index)
{
    FlushDeviceInput(index);
    StringToDevice(index, "\033S\r\n");
    return StringFromDevice(index, LongestLine);
}

DeviceStatus TestByStatusLine(const DriverCall& call)
{
    if (call.device.interfaceType == InterfaceType::GPIB) {
        TestGpibDeviceCommand(call.block);
        return call.block.status;
    }
    return TestOpenedDevice(call, [index = call.index] {
        const std::optional<QByteArray> line = AskStatusLine(index);
        const bool isRight = line && line->startsWith("ER");
        if (line && !isRight)
            SetLastDeviceError(LoadResourceText(text::UnrecognizedDeviceReply));
        return isRight;
    });
}

std::optional<DeviceChannelInfo> ParseChannelLine(QByteArrayView line, const ChannelLineColumns& columns)
{
    line = WithoutLineEnd(line);
    if (line.size() != columns.length || !IsAsciiDigit(line[columns.decimals]))
        return std::nullopt;
    DeviceChannelInfo channel;
    channel.name = FromCodePage(line.sliced(columns.name, columns.nameLength)).trimmed();
    channel.used = line.front() != SkippedMark;
    channel.unit = channel.used ? UnitOf(line.sliced(columns.unit, UnitLength)) : "Skip";
    channel.decimals = channel.used ? line[columns.decimals] - '0' : 0;
    channel.factor = static_cast<float>(PowerOfTen(channel.decimals));
    return channel;
}

DeviceStatus ReadChannelList(int index, const ChannelLineColumns& columns, std::vector<DeviceChannelInfo>& table)
{
    for (std::size_t position = 0;; ++position) {
        const std::optional<QByteArray> line = StringFromDevice(index, LongestLine);
        if (!line)
            return DEV_STATUS_ERROR;
        if (position >= table.size()) {
            ShowDeviceNotConfiguredMessage(index);
            return DEV_STATUS_EXCEPTION;
        }
        const std::optional<DeviceChannelInfo> channel = ParseChannelLine(*line, columns);
        if (!channel)
            return DEV_STATUS_ERROR;
        table[position] = *channel;
        if ((*line)[LastMarkColumn] == LastMark)
            return DEV_STATUS_CONTINUE;
    }
}
