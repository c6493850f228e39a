#include "drivers/darwin/darwin_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/numeric.h"

#include <array>

namespace {

std::optional<int> DecimalsOfRange(const QByteArray& line)
{
    if (line.contains("TC"))
        return 1;
    const auto behind = [&line](qsizetype at) { return line.mid(line.indexOf(',', at) + 1); };
    // The finer ranges of the resistance thermometers.
    if (const qsizetype at = line.indexOf("RTD"); at >= 0)
        return behind(at).split(',').front().contains('S') ? 2 : 1;
    for (const char* const word : {"VOLT", "SQRT"}) {
        const qsizetype at = line.indexOf(word);
        if (at < 0)
            continue;
        const QByteArray range = behind(at);
        if (range.contains("2V"))
            return 4;
        return range.contains("20MV") || range.contains("6V") || range.contains("20V") ? 3 : 2;
    }
    return line.contains("DI") ? std::optional(0) : std::nullopt;
}

} // namespace

QByteArray DarwinAlarmLevels::MakeListRequest(const DriverCall& call, int first, int last)
{
    const QStringList& names = call.device.channelNames;
    return FormatBytes("TS1\033Z\033T\033ZLF%03s,%03s\r\n", names.value(first), names.value(last));
}

std::optional<int> DarwinAlarmLevels::ReadDecimals(const QString& channel) const
{
    constexpr int FieldOfMathChannels = 5;
    constexpr int FieldBehindScale = 7;
    if (channel.startsWith('A'))
        return DecimalsInField(FindLine(FormatBytes("SO%s,", channel)), FieldOfMathChannels);
    const QByteArray line = FindLine(FormatBytes("SR%03s,", channel)).toUpper();
    const qsizetype scale = line.indexOf("SCL");
    return scale < 0 ? DecimalsOfRange(line) : DecimalsInField(line.sliced(scale), FieldBehindScale);
}

std::optional<int> DarwinAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString channel = ChannelNameOf(call, level);
    const std::optional<int> decimals = ReadDecimals(channel);
    if (!decimals)
        return std::nullopt;
    // "SA001,1,H,500,OFF" or "SA001,1,OFF"
    enum Field {
        Type = 2,
        Limit,
        Relay
    };
    const QByteArrayList fields = FindLine(FormatBytes("SA%03s,%d,", channel, level.level + 1)).split(',');
    const QByteArray type = fields.value(Type).trimmed();
    level.deviceOn = !type.isEmpty() && type != "OFF";
    level.deviceTypeText = level.deviceOn ? FromCodePage(type) : QString();
    level.deviceLimit =
        level.deviceOn ? static_cast<float>(fields.value(Limit).trimmed().toInt() / PowerOfTenInt(*decimals)) : 0;
    m_relay = level.deviceOn ? fields.value(Relay, "OFF").trimmed() : "OFF";
    return decimals;
}

QString DarwinAlarmLevels::TypeText(const DeviceUpdateInfo& level)
{
    static constexpr std::array Names{"H", "L", "RH", "RL", "R", "r"};
    return Names.at(level.alarmType);
}

RecorderReply DarwinAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    const QByteArray setting = FormatBytes("SA%03s,%d,", ChannelNameOf(call, level), level.level + 1);
    const QByteArray value = level.on ? FormatBytes("%s,%d,%s", level.typeText, rawLimit, m_relay) : "OFF";
    if (call.device.interfaceType != InterfaceType::GPIB)
        return AskRecorder(call.index, setting + value);
    StringToDevice(call.index, setting + value + "\r\n");
    return {RecorderReply::Kind::Accepted};
}
