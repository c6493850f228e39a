#include "drivers/xl100/xl_alarm_levels.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "drivers/xl100/xl_driver.h"

void XLAlarmLevels::End(const DriverCall& call)
{
    AskRecorder(call.index, "UD0");
}

QString XLAlarmLevels::ChannelOf(const DriverCall& call, const DeviceUpdateInfo& level) const
{
    return XLDriver::SettingsOf(call.own).channelTags.value(level.deviceInput);
}

bool XLAlarmLevels::IsComputed(const DriverCall&, const QString& channel) const
{
    constexpr int LastMeasuringChannel = 30;
    return LeadingInt(ToCodePage(channel)) > LastMeasuringChannel;
}

RecorderReply XLAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    constexpr int OutputSwitch = 3; // "ON,H,1500,ON,DO01"
    const bool hasOutput = heldFields.value(OutputSwitch).trimmed().toUpper() == "ON";
    const QByteArray output = hasOutput ? "ON," + heldFields.value(OutputSwitch + 1).trimmed() : "OFF";
    const QString channel = ChannelOf(call, level);
    const RecorderReply reply = AskRecorder(call.index, MakeSetting(channel, level, rawLimit, output));
    if (reply.IsAccepted() && HasDelay(level))
        return AskRecorder(call.index, FormatBytes("BD %s,%d", channel, TruncateToInt(level.delay)));
    return reply;
}
