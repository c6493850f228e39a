#include "drivers/standard_recorder/recorder_alarm_levels.h"

#include "common/format.h"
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

/// The limits of a scaled channel are in its scale, others in the steps of the range.
std::optional<int> YRecorderAlarmLevels::DecimalsOf(const DriverCall& call, const QByteArray& line) const
{
    constexpr int FieldBehindScale = 7;
    for (const char* const word : {"SCL", "SCALE"}) {
        if (const qsizetype scale = line.indexOf(word); scale >= 0)
            return DecimalsInField(line.sliced(scale), FieldBehindScale);
    }
    if (const std::optional<int> known = DecimalsOfKnownRange(line.split(','), call.device.type))
        return known;
    return DecimalsOfUsualRange(line);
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
