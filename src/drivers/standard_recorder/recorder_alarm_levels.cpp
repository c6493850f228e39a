#include "drivers/standard_recorder/recorder_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "drivers/standard_recorder/channel_setup.h"
#include "drivers/standard_recorder/recorder_models.h"

namespace {

/// Of a range that the editor of the setups knows.
std::optional<int> DecimalsOfKnownRange(const QByteArrayList& fields, DeviceType type)
{
    for (const StdInputTypeInfo& inputType : StdInputTypesOf(type)) {
        const qsizetype at = fields.indexOf(QByteArray(inputType.name).toUpper());
        for (const StdRange& range : inputType.ranges) {
            if (at >= 0 && fields.value(at + 1).trimmed() == QByteArray(range.name).toUpper())
                return static_cast<int>(std::lround(std::log10(range.factor)));
        }
    }
    return std::nullopt;
}

} // namespace

QByteArray YRecorderAlarmLevels::MakeListRequest(const DriverCall& call, int first, int last)
{
    return BuildYRecorderSetupRequest(call.device.type, first, last);
}

void YRecorderAlarmLevels::End(const DriverCall& call)
{
    StringToDevice(call.index, "UD0\r\n");
    ListedAlarmLevels::End(call);
}

/// From a line in capitals. The limits of a scaled channel are in its scale, others in the steps of the range.
std::optional<int> YRecorderAlarmLevels::DecimalsOf(const QByteArray& line, DeviceType type)
{
    constexpr int FieldBehindScale = 7;
    for (const char* const word : {"SCL", "SCALE"}) {
        if (const qsizetype scale = line.indexOf(word); scale >= 0)
            return DecimalsInField(line.sliced(scale), FieldBehindScale);
    }
    if (const std::optional<int> known = DecimalsOfKnownRange(line.split(','), type))
        return known;
    if (line.contains("TC") || line.contains("RTD"))
        return 1;
    qsizetype mode = line.indexOf("VOLT");
    if (mode < 0)
        mode = line.indexOf("SQRT");
    if (mode < 0)
        return line.contains("DI") ? std::optional(0) : std::nullopt;
    const QByteArray range = line.mid(line.indexOf(',', mode));
    if (range.contains("200MV"))
        return 1;
    return range.contains("2V") || range.contains("6V") ? 3 : 2;
}

std::optional<int> YRecorderAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString channel = ChannelNameOf(call, level);
    const QByteArray held = FindLine(FormatBytes("SA%02s,%d,", channel, level.level + 1));
    const std::optional<int> decimals =
        DecimalsOf(FindLine(FormatBytes("SR%02s,", channel)).toUpper(), call.device.type);
    if (held.isEmpty() || !decimals)
        return std::nullopt;
    // "SA01,1,ON,H,1500,..."
    const QByteArrayList fields = held.split(',');
    const qsizetype on = fields.indexOf("ON");
    level.deviceOn = on >= 0;
    level.deviceTypeText = level.deviceOn ? FromCodePage(fields.value(on + 1)).trimmed() : QString();
    const int limit = level.deviceOn ? fields.value(on + 2).trimmed().toInt() : 0;
    level.deviceLimit = static_cast<float>(limit / PowerOfTenInt(*decimals));
    return decimals;
}

RecorderReply YRecorderAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    const QByteArray setting = FormatBytes("SA%02s,%d,", ChannelNameOf(call, level), level.level + 1);
    StringToDevice(call.index,
                   setting + (level.on ? FormatBytes("ON,%s,%d,\r\n", level.typeText, rawLimit) : "OFF\r\n"));
    // A command has no answer of its own.
    const std::optional<QByteArray> status = AskStatusLine(call.index);
    if (!status)
        return {};
    const bool refused = status->startsWith("ER02");
    return {refused ? RecorderReply::Kind::Refused : RecorderReply::Kind::Accepted, {status->trimmed()}};
}
