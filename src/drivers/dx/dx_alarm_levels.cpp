#include "drivers/dx/dx_alarm_levels.h"

#include "common/time/waits.h"
#include "drivers/dx/dx_link.h"

namespace {

constexpr int SendAttempts = 7;
constexpr int SendPause = 10000;
constexpr int ModePause = 1000;
constexpr int ModeChecks = 101;

int LastMeasuringChannel(DeviceType type)
{
    return IsLargeDX(type) ? 100 : 30;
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

bool DXAlarmLevels::IsComputed(const DriverCall& call, const QString& channel) const
{
    return channel.toInt() > LastMeasuringChannel(call.device.type);
}

std::optional<int> DXAlarmLevels::DecimalsOf(const DriverCall& call, const QByteArray& range) const
{
    qsizetype mode = range.indexOf("VOLT");
    if (mode < 0)
        mode = range.indexOf("SQRT");
    if (mode < 0 || range.contains("SCALE") || range.contains("TC") || range.contains("RTD"))
        return DecimalsOfUsualRange(range);
    const QByteArray limits = range.mid(range.indexOf(',', mode));
    if (limits.contains("2V"))
        return 4;
    const bool isFineOnLarge = limits.contains("20MV") || limits.contains("20V");
    return limits.contains("6V") || (IsLargeDX(call.device.type) && isFineOnLarge) ? 3 : 2;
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
    const QString channel = ChannelOf(call, level);
    const QByteArray setting = MakeSetting(channel, level, rawLimit);
    RecorderReply reply = AskRecorder(call.index, setting);
    for (int attempt = 1; attempt < SendAttempts && reply.IsRefused(); ++attempt) {
        SleepMilliseconds(SendPause);
        reply = AskRecorder(call.index, setting);
    }
    if (reply.IsAccepted() && HasDelay(level))
        return AskRecorder(call.index, FormatBytes("BD %s,%f", channel, level.delay));
    return reply;
}
