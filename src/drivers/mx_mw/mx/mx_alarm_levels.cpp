#include "drivers/mx_mw/mx/mx_alarm_levels.h"

#include "common/numbers/numeric.h"
#include "common/time/waits.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/alarm_levels.h"
#include "drivers/kit/texts.h"
#include "drivers/mx_mw/mx/mx_setup_transfer.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/setup/mx_setup_row.h"
#include "engine/devices/table/device_table.h"

namespace {

/// Of the unit's alarm types, from 1 on.
constexpr QStringView TypeLetters = u"HLRrRr";
constexpr int TypesSent = 2;

QString TypeText(int type)
{
    return type >= 0 && type < TypeLetters.size() ? QString(TypeLetters[type]) : QString();
}

/// True when the configuration has been changed.
bool UpdateLevel(const DriverCall& call, DeviceUpdateInfo& level, ZelkMxConfig& config)
{
    level.alarmType = PlainAlarmType(level.alarmType);
    if (level.alarmType < 0 || level.alarmType >= TypeLetters.size()) {
        level.status = DEV_STATUS_EXCEPTION;
        level.message = LoadResourceText(text::AlarmTypeNotSupported);
        return false;
    }
    const int channel = call.device.channelNames.value(level.deviceInput).toInt();
    if (level.level < 0 || level.level >= ZELK_MX_ALARMS || level.alarmType >= TypesSent ||
        !MXIsChannelNumber(channel) || !config.channels[channel - 1].valid) {
        level.status = DEV_STATUS_UNCHANGED;
        return false;
    }
    ZelkMxAlarm& alarm = config.channels[channel - 1].alarms[level.level];
    const int decimals = MXAlarmDecimals(MakeMXSetupChannel(config, channel));
    level.deviceOn = alarm.type != 0;
    level.deviceTypeText = TypeText(alarm.type - 1);
    level.deviceLimit = static_cast<float>(alarm.on / PowerOfTenInt(decimals));
    level.typeText = level.on ? TypeText(level.alarmType) : QString();

    const int limit = MXToLevel(level.limit, decimals);
    const bool isHeld = level.on ? alarm.type == level.alarmType + 1 && alarm.on == limit : !level.deviceOn;
    if (isHeld || (level.valueOnly && level.on != level.deviceOn)) {
        level.status = DEV_STATUS_UNCHANGED;
        return false;
    }
    alarm = level.on ? ZelkMxAlarm{level.alarmType + 1, limit, limit} : ZelkMxAlarm{};
    return true;
}

void FailFirst(std::vector<DeviceUpdateInfo>& levels, DeviceStatus status)
{
    // The sender looks no further.
    if (!levels.empty())
        levels.front().status = status;
}

} // namespace

DeviceStatus MXSetDeviceParameters(const DriverCall& call)
{
    constexpr int PauseMilliseconds = 200;
    if (!call.block.deviceUpdates)
        return DEV_STATUS_CONTINUE;
    std::vector<DeviceUpdateInfo>& levels = *call.block.deviceUpdates;
    const OpenedDevice opened(call.index);
    MXUnit& unit = MXUnit::Of(call.index);
    ZelkMxConfig config{};
    if (!opened || !unit.Call(&ZelkMxFunctions::getConfig, &config)) {
        FailFirst(levels, DEV_STATUS_ERROR);
        return DEV_STATUS_CONTINUE;
    }
    bool changed = false;
    for (DeviceUpdateInfo& level : levels)
        changed |= UpdateLevel(call, level, config);
    if (!changed)
        return DEV_STATUS_CONTINUE;
    unit.Call(&ZelkMxFunctions::setTimeout, MXUnit::SetupTimeout);
    if (!unit.Call(&ZelkMxFunctions::setConfig, &config))
        FailFirst(levels, DEV_STATUS_STOP);
    unit.RestoreTimeout(call.device);
    SleepMilliseconds(PauseMilliseconds);
    return DEV_STATUS_CONTINUE;
}
