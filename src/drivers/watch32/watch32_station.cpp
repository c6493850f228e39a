#include "drivers/watch32/watch32_station.h"

#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/time/clock.h"
#include "drivers/kit/driver_call.h"
#include "drivers/kit/opened_device.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/table/device_table.h"

#include <QScopeGuard>

#include <cmath>

namespace {

constexpr double LoginTimeout = 10;
constexpr int LongestPrompt = 200;
constexpr int LongestConfiguration = 100'000;
constexpr int GoodbyeMilliseconds = 100;
constexpr std::uint32_t CounterMask = 0xFFFFFF;

bool AwaitPrompt(int index, QByteArrayView prompt)
{
    return StringFromDevice(index, LongestPrompt).value_or(QByteArray()).contains(prompt);
}

/// "1|T|3;Description;Unit". Nothing for any other line.
std::optional<Watch32ChannelInfo> ParseChannel(const QByteArray& line, std::vector<int>& stations)
{
    const QByteArrayList fields = line.split(';');
    const QByteArrayList key = fields.front().split('|');
    if (fields.size() < 3 || key.size() != 3 || fields[1].isEmpty() || fields[2].isEmpty() || key[1].isEmpty())
        return std::nullopt;
    bool isNumber = false;
    const int channel = key[2].toInt(&isNumber);
    if (!isNumber)
        return std::nullopt;
    const int station = LeadingInt(key[0]);
    if (std::ranges::count(stations, station) == 0)
        stations.push_back(station);
    Watch32ChannelInfo info{.name = FromCodePage(key[1]) + QString::number(channel)};
    // Stations may have channels of the same name.
    if (const auto position = std::ranges::find(stations, station) - stations.begin(); position > 0)
        info.name += QChar(static_cast<char16_t>('A' + position - 1));
    info.unit = fields[2].contains("keine Einheit") ? QString() : FromCodePage(fields[2]);
    info.tag = FromCodePage(fields[1]);
    info.replyKey = fields.front();
    return info;
}

/// Where the key stands by itself, and not as a part of "1|T|10" or "21|T|1".
qsizetype FindKey(QByteArrayView reply, QByteArrayView key)
{
    if (key.isEmpty())
        return -1;
    for (qsizetype at = reply.indexOf(key); at >= 0; at = reply.indexOf(key, at + 1)) {
        const qsizetype end = at + key.size();
        if ((at == 0 || !IsAsciiDigit(reply[at - 1])) && (end == reply.size() || !IsAsciiDigit(reply[end])))
            return at;
    }
    return -1;
}

} // namespace

DeviceStatus LogInToWatch32(const DriverCall& call, const Watch32Settings& settings)
{
    const RaisedTimeout timeout(call.index, LoginTimeout);
    if (!AwaitPrompt(call.index, "User:"))
        return DEV_STATUS_ERROR;
    StringToDevice(call.index, ToCodePage(settings.user) + '\n');
    if (!AwaitPrompt(call.index, "Psw:"))
        return DEV_STATUS_ERROR;
    StringToDevice(call.index, ToCodePage(settings.password) + '\n', TextSecrecy::Secret);
    return AwaitPrompt(call.index, "Befehl:") ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

void SayGoodbyeToWatch32(int index)
{
    StringToDevice(index, "E\n");
    SleepMilliseconds(GoodbyeMilliseconds);
}

void LogOutOfWatch32(int index)
{
    if (!GetDevice(index).inUse)
        SayGoodbyeToWatch32(index);
}

Watch32Settings ParseWatch32Configuration(QByteArrayView reply)
{
    Watch32Settings settings;
    const QByteArray text = reply.first(std::max<qsizetype>(reply.indexOf(Watch32ReplyEnd), 0)).toByteArray();
    if (const qsizetype general = text.indexOf("[ALLGEMEIN]"); general >= 0) {
        constexpr QByteArrayView SerialKey = "Serial=";
        if (const qsizetype serial = text.indexOf(SerialKey, general); serial >= 0)
            settings.serial = FromCodePage(text.mid(serial + SerialKey.size()).split('\n').front()).trimmed();
    }
    QByteArrayList lines = text.mid(std::max<qsizetype>(text.indexOf("[KANAELE]"), 0)).split('\n');
    if (lines.front().startsWith('['))
        lines.removeFirst();
    std::vector<int> stations;
    for (const QByteArray& line : lines) {
        const std::optional<Watch32ChannelInfo> channel =
            !line.isEmpty() && IsAsciiDigit(line.front()) ? ParseChannel(line.trimmed(), stations) : std::nullopt;
        if (!channel)
            break;
        settings.channels.push_back(*channel);
    }
    return settings;
}

std::optional<Watch32Settings> ReadWatch32Configuration(int index)
{
    const OpenedDevice opened(index);
    if (!opened)
        return std::nullopt;
    const auto logOut = qScopeGuard([index] { LogOutOfWatch32(index); });
    return AskWatch32Configuration(index);
}

std::optional<Watch32Settings> AskWatch32Configuration(int index)
{
    // What a poll has left on the connection of a measurement.
    FlushDeviceInput(index);
    StringToDevice(index, "I\n");
    const std::optional<QByteArray> reply = StringFromDevice(index, LongestConfiguration);
    if (!reply || !reply->contains(Watch32ReplyEnd))
        return std::nullopt;
    return ParseWatch32Configuration(*reply);
}

DeviceScanValue FindWatch32Value(QByteArrayView reply, const Watch32ChannelInfo& channel)
{
    const qsizetype key = FindKey(reply, channel.replyKey);
    if (key < 0)
        return {ValueStatus::NoData, 0};
    // "21.5;F:0;..."
    const qsizetype lineStart = key == 0 ? 0 : reply.lastIndexOf('\n', key - 1) + 1;
    const QByteArrayView line = reply.sliced(lineStart);
    NumberScanner scanner(line);
    const std::optional<double> value = scanner.ReadDouble();
    constexpr QByteArrayView FlagMark = ";F:";
    int flag = 1;
    if (!value || !std::isfinite(*value) || !scanner.Rest().startsWith(FlagMark) ||
        !NumberScanner(scanner.Rest().sliced(FlagMark.size())).Read(flag))
        return {ValueStatus::Error, 0};
    constexpr double LargestCount = 1e18;
    const bool isCounter = channel.name.startsWith("DZ") && std::abs(*value) < LargestCount &&
                           !line.first(line.indexOf(';')).contains('.');
    const double shown =
        isCounter ? static_cast<std::uint32_t>(static_cast<std::int64_t>(*value)) & CounterMask : *value;
    return {flag != 0 ? ValueStatus::Error : ValueStatus::Valid, static_cast<float>(shown)};
}
