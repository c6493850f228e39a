#include "drivers/dx/dx_alarm_levels.h"

#include "common/numbers/numeric.h"
#include "common/time/waits.h"
#include "drivers/dx/dx_link.h"

namespace {

constexpr int SendAttempts = 7;
constexpr int SendPause = 10000;
constexpr int ModePause = 1000;
constexpr int ModeChecks = 101;
constexpr int ErrorCodeLength = 7;
/// Only the first level of a channel has a delay.
constexpr int LevelWithDelay = 0;

int LastMeasuringChannel(DeviceType type)
{
    return IsLargeDX(type) ? 100 : 30;
}

QString ChannelNameOf(const DeviceInterfaceData& device, const DeviceUpdateInfo& level)
{
    const bool exists = level.deviceInput >= 0 && level.deviceInput < std::ssize(device.channelInfo);
    return exists ? device.channelInfo[level.deviceInput].name : QString();
}

std::optional<int> FieldAsDecimals(const QByteArray& line, int field)
{
    bool isNumber = false;
    const int decimals = line.split(',').value(field).trimmed().toInt(&isNumber);
    return isNumber ? std::optional(std::clamp(decimals, 0, 9)) : std::nullopt;
}

/// From the range of a measuring channel, in capitals.
std::optional<int> DecimalsOfRange(const QByteArray& line, DeviceType type)
{
    constexpr int FieldBehindScale = 7;
    if (const qsizetype scale = line.indexOf("SCALE"); scale >= 0)
        return FieldAsDecimals(line.sliced(scale), FieldBehindScale);
    if (line.contains("TC") || line.contains("RTD"))
        return 1;
    qsizetype mode = line.indexOf("VOLT");
    if (mode < 0)
        mode = line.indexOf("SQRT");
    if (mode < 0)
        return line.contains("DI") ? std::optional(0) : std::nullopt;
    const qsizetype comma = line.indexOf(',', mode);
    const QByteArray range = comma < 0 ? QByteArray() : line.sliced(comma);
    if (range.contains("2V"))
        return 4;
    const bool isFineOnLarge = range.contains("20MV") || range.contains("20V");
    return range.contains("6V") || (IsLargeDX(type) && isFineOnLarge) ? 3 : 2;
}

/// The "ENG" user is named once the mode is in force.
void DXWaitForEngineeringMode(int index)
{
    constexpr int UserLine = 1;
    constexpr int UserWord = 2;
    for (int check = 0; check < ModeChecks; ++check) {
        const RecorderReply reply = AskRecorder(index, "FU 0");
        const QByteArrayList words = reply.lines.value(UserLine).simplified().split(' ');
        if (words.size() <= UserWord || words[UserWord] == "ENG")
            return;
        SleepMilliseconds(ModePause);
    }
}

} // namespace

bool DXAlarmLevels::Begin(const DriverCall& call)
{
    if (NeedsEngineeringMode(call))
        m_stopped = DXStopDAQ(call.index);
    return true;
}

void DXAlarmLevels::End(const DriverCall& call)
{
    if (m_engineering && !m_engineering->IsRefused())
        LeaveEngineeringMode(call);
    DXStartDAQ(call, m_stopped);
    AskRecorder(call.index, "UD0");
}

std::optional<int> DXAlarmLevels::ReadLevel(const DriverCall& call, DeviceUpdateInfo& level)
{
    const QString channel = ChannelNameOf(call.device, level);
    if (channel.isEmpty())
        return std::nullopt;
    const std::optional<int> decimals = ReadDecimals(call, channel, level);
    const std::optional<QByteArray> held =
        decimals ? Ask(call.index, FormatBytes("SA %s,%d?", channel, level.level + 1), level) : std::nullopt;
    if (!held)
        return std::nullopt;

    // "SA01,1,ON,H,1500,..."
    const qsizetype on = held->toUpper().indexOf("ON");
    const QByteArrayList fields = on < 0 ? QByteArrayList() : held->sliced(on).split(',');
    level.deviceOn = on >= 0;
    level.deviceTypeText = FromCodePage(fields.value(1)).trimmed();
    level.deviceLimit = static_cast<float>(LeadingInt(fields.value(2)) / PowerOfTenInt(*decimals));
    level.deviceDelay = level.delay;
    if (level.level == LevelWithDelay) {
        const auto delay = level.deviceOn ? Ask(call.index, FormatBytes("BD %s?", channel), level) : QByteArray();
        if (!delay)
            return std::nullopt;
        level.deviceDelay = static_cast<float>(LeadingDouble(delay->split(',').value(1)));
    }
    level.deviceHysteresis = level.hysteresis;
    return decimals;
}

std::optional<QByteArray> DXAlarmLevels::Ask(int index, const QByteArray& query, DeviceUpdateInfo& level)
{
    const RecorderReply reply = AskRecorder(index, query);
    if (!reply.IsList())
        NoteFailure(level, reply);
    return reply.IsList() ? std::optional(reply.FirstLine()) : std::nullopt;
}

std::optional<int> DXAlarmLevels::ReadDecimals(const DriverCall& call, const QString& channel, DeviceUpdateInfo& level)
{
    constexpr int FieldOfMathChannels = 5;
    const bool isComputed = channel.toInt() > LastMeasuringChannel(call.device.type);
    const std::optional<QByteArray> range =
        Ask(call.index, FormatBytes(isComputed ? "SO %s?" : "SR %s?", channel), level);
    if (!range)
        return std::nullopt;
    return isComputed ? FieldAsDecimals(*range, FieldOfMathChannels)
                      : DecimalsOfRange(range->toUpper(), call.device.type);
}

QString DXAlarmLevels::TypeText(const DeviceUpdateInfo& level)
{
    if (level.delay != 0)
        return level.alarmType % 2 == 0 ? "T" : "t";
    return AlarmLevelProtocol::TypeText(level);
}

bool DXAlarmLevels::IsHeldAlready(const DeviceUpdateInfo& level, int decimals)
{
    return AlarmLevelProtocol::IsHeldAlready(level, decimals) && (!level.on || level.delay == level.deviceDelay);
}

RecorderReply DXAlarmLevels::EnsureEngineeringMode(const DriverCall& call)
{
    if (!m_engineering) {
        m_engineering = EnterEngineeringMode(call.index, SendAttempts, SendPause);
        if (!m_engineering->IsRefused() && m_engineering->kind != RecorderReply::Kind::None) {
            SleepMilliseconds(ModePause);
            if (IsDXP(call.device.type))
                DXWaitForEngineeringMode(call.index);
        }
    }
    return *m_engineering;
}

RecorderReply DXAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    if (NeedsEngineeringMode(call)) {
        const RecorderReply mode = EnsureEngineeringMode(call);
        if (mode.IsRefused() || mode.kind == RecorderReply::Kind::None)
            return mode;
    }
    const QString channel = ChannelNameOf(call.device, level);
    const QByteArray setting =
        level.on ? FormatBytes("SA %s,%d,ON,%s,%d,", channel, level.level + 1, level.typeText, rawLimit)
                 : FormatBytes("SA %02s,%02d,OFF", channel, level.level + 1);
    RecorderReply reply = AskRecorder(call.index, setting);
    for (int attempt = 1; attempt < SendAttempts && reply.IsRefused(); ++attempt) {
        SleepMilliseconds(SendPause);
        reply = AskRecorder(call.index, setting);
    }
    if (reply.IsAccepted() && level.on && level.delay != 0 && level.level == LevelWithDelay)
        return AskRecorder(call.index, FormatBytes("BD %s,%f", channel, level.delay));
    return reply;
}

QString DXAlarmLevels::RefusalText(const RecorderReply& reply)
{
    return FromCodePage(reply.FirstLine().mid(ErrorCodeLength));
}
