#include "drivers/kit/recorder/channel_list.h"

#include "common/format.h"
#include "common/log/service_message.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/acquisition/messages/texts.h"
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

/// Nothing for a line that does not say where its unit ends.
std::optional<DeviceChannelInfo> ParseTableLine(const QByteArray& line)
{
    constexpr int Name = 2;
    constexpr int NameLength = 3;
    constexpr int Unit = Name + NameLength;
    constexpr int MostDecimals = 4;
    constexpr int DecimalsWithoutDigit = 1;
    DeviceChannelInfo channel;
    channel.name = FromCodePage(line.mid(Name, NameLength));
    channel.used = line.front() != SkippedMark;
    if (!channel.used) {
        channel.unit = "Skip";
        channel.decimals = 0;
        return channel;
    }
    const qsizetype comma = line.indexOf(',', Unit);
    if (comma < 0)
        return std::nullopt;
    channel.unit = RecorderUnitOf(line.sliced(Unit, comma - Unit)).trimmed();
    const char digit = comma + 1 < line.size() ? line[comma + 1] : ' ';
    channel.decimals = IsAsciiDigit(digit) ? std::min(digit - '0', MostDecimals) : DecimalsWithoutDigit;
    channel.factor = static_cast<float>(PowerOfTenInt(channel.decimals));
    return channel;
}

} // namespace

int GroupedChannelNumber(int channel)
{
    constexpr int ChannelsPerGroup = 60;
    constexpr int NumbersPerGroup = 100;
    return channel / ChannelsPerGroup * NumbersPerGroup + channel % ChannelsPerGroup + 1;
}

QString RecorderUnitOf(QByteArrayView text)
{
    QByteArray unit = text.toByteArray().replace('\xE1', '\xB0').replace('\xE3', '\xB5');
    while (unit.endsWith(' '))
        unit.chop(1);
    if (unit == " C" || unit.startsWith("?C") || unit.startsWith("^C") || unit.startsWith("^F"))
        unit[0] = '\xB0';
    return FromCodePage(unit);
}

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
    const bool isSkipped = line.startsWith(SkippedMark);
    const bool isWhole = line.size() == columns.length && IsAsciiDigit(line[columns.decimals]);
    if (!isWhole && !(isSkipped && line.size() >= columns.name + columns.nameLength))
        return std::nullopt;
    DeviceChannelInfo channel;
    channel.name = FromCodePage(line.sliced(columns.name, columns.nameLength)).trimmed();
    channel.used = !isSkipped;
    channel.unit = channel.used ? RecorderUnitOf(line.sliced(columns.unit, UnitLength)) : "Skip";
    channel.decimals = channel.used ? line[columns.decimals] - '0' : 0;
    channel.factor = static_cast<float>(PowerOfTen(channel.decimals));
    return channel;
}

DeviceStatus ReadChannelList(const DriverCall& call, const ChannelLineColumns& columns,
                             std::vector<DeviceChannelInfo>& table)
{
    for (std::size_t position = 0;; ++position) {
        const std::optional<QByteArray> line = StringFromDevice(call.index, LongestLine);
        if (!line)
            return DEV_STATUS_ERROR;
        if (position >= table.size()) {
            if (!call.block.quiet)
                ShowDeviceNotConfiguredMessage(call.index);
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

DeviceStatus ReadChannelTable(const DriverCall& call, const QByteArray& request, std::vector<DeviceChannelInfo>& table)
{
    constexpr int LineLength = 14;
    const RecorderReply list = AskRecorder(call.index, request);
    if (!list.IsList())
        return DEV_STATUS_ERROR;
    if (list.lines.size() > std::ssize(table)) {
        if (!call.block.quiet)
            ShowDeviceNotConfiguredMessage(call.index);
        return DEV_STATUS_EXCEPTION;
    }
    table.clear();
    for (const QByteArray& line : list.lines) {
        if (line.size() != LineLength)
            return DEV_STATUS_ERROR;
        const std::optional<DeviceChannelInfo> channel = ParseTableLine(line);
        if (!channel) {
            if (!call.block.quiet)
                ServiceMessageText(Format("%s: %s", call.device.name, text::MessageDeviceConfigurationReadError));
            return DEV_STATUS_EXCEPTION;
        }
        table.push_back(*channel);
    }
    return DEV_STATUS_CONTINUE;
}
