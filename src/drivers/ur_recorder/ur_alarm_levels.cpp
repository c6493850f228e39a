#include "drivers/ur_recorder/ur_alarm_levels.h"

#include "common/format.h"
#include "drivers/kit/management/recorder_setups.h"
#include "drivers/ur_recorder/ur_driver.h"

std::optional<QByteArrayList> URAlarmLevels::ReadList(const DriverCall& call)
{
    QByteArray setup;
    if (ReadRecorderSetup(call.index, UR10000LastChannelName(call.device), setup) != TransferResult::Done)
        return std::nullopt;
    const QByteArrayList lines = setup.replace('\r', "").split('\n');
    const qsizetype standardPart = lines.indexOf("ES");
    return standardPart < 0 ? QByteArrayList() : lines.sliced(standardPart);
}

void URAlarmLevels::End(const DriverCall& call)
{
    AskRecorder(call.index, "UD0");
    ListedAlarmLevels::End(call);
}

std::optional<int> URAlarmLevels::DecimalsOf(const DriverCall&, const QByteArray& range) const
{
    constexpr int FieldBehindStandardSignal = 5;
    const std::optional<int> decimals = DecimalsOfUsualRange(range);
    const qsizetype signal = decimals ? -1 : range.indexOf("1-5V");
    return signal < 0 ? decimals : DecimalsInField(range.sliced(signal), FieldBehindStandardSignal);
}

RecorderReply URAlarmLevels::SendLevel(const DriverCall& call, const DeviceUpdateInfo& level, int rawLimit)
{
    const QByteArray setting = FormatBytes("SA%02s,%d,", ChannelNameOf(call, level), level.level + 1);
    return AskRecorder(call.index,
                       setting + (level.on ? FormatBytes("ON,%s,%d,", level.typeText, rawLimit) : QByteArray("OFF")));
}
