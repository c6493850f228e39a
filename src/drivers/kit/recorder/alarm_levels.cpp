#include "drivers/kit/recorder/alarm_levels.h"

#include "common/numbers/numeric.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/texts.h"
#include "engine/project/model/channels/channel_settings.h"
#include "platform/code_page.h"

namespace {

constexpr double LevelTimeout = 5;
constexpr QStringView TypeLetters = u"HLRrRr";

int RawLimit(float limit, int decimals)
{
    return TruncateToInt(std::round(limit * PowerOfTenInt(decimals)));
}

} // namespace

int PlainAlarmType(int alarmType)
{
    const auto type = static_cast<AlarmType>(alarmType);
    return static_cast<int>(type == ALARM_TYPE_H_OFL ? ALARM_TYPE_H : type == ALARM_TYPE_L_UFL ? ALARM_TYPE_L : type);
}

DeviceStatus AlarmLevelProtocol::SendAlarmLevels(const DriverCall& call)
{
    if (!call.block.deviceUpdates)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index, LevelTimeout);
    const bool begun = opened && Begin(call);
    bool answers = begun;
    for (DeviceUpdateInfo& level : *call.block.deviceUpdates) {
        if (answers)
            UpdateLevel(call, level);
        else
            level.status = DEV_STATUS_ERROR;
        answers = level.status != DEV_STATUS_ERROR;
    }
    if (begun)
        End(call);
    return DEV_STATUS_CONTINUE;
}

void AlarmLevelProtocol::UpdateLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    level.alarmType = PlainAlarmType(level.alarmType);
    const bool isKnownType = level.alarmType >= 0 && level.alarmType < TypeLetters.size();
    const std::optional<int> decimals = isKnownType ? ReadLevel(call, level) : std::nullopt;
    if (!decimals) {
        if (level.status == DEV_STATUS_CONTINUE) {
            level.status = DEV_STATUS_EXCEPTION;
            level.message = LoadResourceText(text::AlarmTypeNotSupported);
        }
        return;
    }
    level.typeText = !level.on ? QString() : level.valueOnly ? level.deviceTypeText : TypeText(level);
    const bool keepsSwitch = level.valueOnly && level.on != level.deviceOn;
    if (keepsSwitch || IsHeldAlready(level, *decimals))
        level.status = DEV_STATUS_UNCHANGED;
    else if (const RecorderReply reply = SendLevel(call, level, RawLimit(level.limit, *decimals)); !reply.IsAccepted())
        NoteFailure(level, reply);
}

QString AlarmLevelProtocol::TypeText(const DeviceUpdateInfo& level)
{
    return TypeLetters[level.alarmType];
}

bool AlarmLevelProtocol::IsHeldAlready(const DeviceUpdateInfo& level, int decimals)
{
    if (!level.on || !level.deviceOn)
        return level.on == level.deviceOn;
    return level.typeText == level.deviceTypeText &&
           RawLimit(level.limit, decimals) == RawLimit(level.deviceLimit, decimals);
}

QString AlarmLevelProtocol::RefusalText(const RecorderReply& reply)
{
    return FromCodePage(reply.FirstLine());
}

std::optional<int> AlarmLevelProtocol::DecimalsOfUsualRange(const QByteArray& line)
{
    constexpr int FieldBehindScale = 7;
    if (const qsizetype scale = line.indexOf("SCALE"); scale >= 0)
        return DecimalsInField(line.sliced(scale), FieldBehindScale);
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

std::optional<int> AlarmLevelProtocol::DecimalsInField(const QByteArray& line, int field)
{
    constexpr int MostDecimals = 9;
    bool isNumber = false;
    const int decimals = line.split(',').value(field).trimmed().toInt(&isNumber);
    return isNumber ? std::optional(std::clamp(decimals, 0, MostDecimals)) : std::nullopt;
}

void AlarmLevelProtocol::NoteFailure(DeviceUpdateInfo& level, const RecorderReply& reply)
{
    const bool silent = reply.kind == RecorderReply::Kind::None;
    level.status = silent ? DEV_STATUS_ERROR : DEV_STATUS_EXCEPTION;
    level.message = silent ? QString() : RefusalText(reply);
}
