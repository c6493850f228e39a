#include "drivers/standard_recorder/recorder_driver.h"

#include "common/time/waits.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/standard_recorder/recorder_alarm_levels.h"
#include "drivers/standard_recorder/recorder_models.h"
#include "drivers/standard_recorder/recorder_poll.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int PauseBeforeInfo = 500;
constexpr double SelectWaitSeconds = 5;
constexpr int RestOfHR2500 = 150;

/// As projects know them.
void NameChannels(DeviceType type, std::vector<DeviceChannelInfo>& table)
{
    for (std::size_t channel = 0; channel < table.size(); ++channel) {
        QString& name = table[channel].name;
        bool isNumber = false;
        const int number = name.toInt(&isNumber);
        if (name.isEmpty())
            name = YRecorderChannelName(type, static_cast<int>(channel));
        else if (isNumber && !IsInFamilies(type, {DeviceType::HR2500}))
            name = QString::number(number);
    }
}

} // namespace

DeviceStatus ListYRecorderChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table)
{
    StringToDevice(call.index, BuildYRecorderUnitRequest(call.device));
    table.resize(std::max(call.device.channels, 0));
    const DeviceStatus status = ReadChannelList(call, YRecorderLayoutOf(call.device.type).channelLine, table);
    NameChannels(call.device.type, table);
    return status;
}

YRecorderDriver::YRecorderDriver() : Driver("Y-RECORDER", YRecorderTypes()) {}

DriverAnswer YRecorderDriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    target.channels = call.device.channels;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer YRecorderDriver::GetChannelNames(const DriverCall& call)
{
    const DeviceType type = call.device.type;
    call.own.channelNames.clear();
    for (int channel = 0; channel < call.device.channels; ++channel)
        call.own.channelNames += YRecorderChannelName(type, channel);
    if (IsUR1000Family(type))
        call.ChangeSettings().protocol = LinkProtocol::Rs485Converter;
    if (IsInFamilies(type, {DeviceType::HR2500}))
        call.ChangeSettings().sendOptionsValue = std::max(call.device.sendOptionsValue, RestOfHR2500);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer YRecorderDriver::TestDevice(const DriverCall& call)
{
    return TestByStatusLine(call);
}

DriverAnswer YRecorderDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    if (!CheckDeviceCommunication(call.index))
        return DEV_STATUS_ERROR;
    SleepMilliseconds(PauseBeforeInfo);
    const OpenedDevice opened(call.index, YRecorderListTimeout);
    if (!opened)
        return opened.FailureStatus();
    if (!IsUR1000Family(call.device.type))
        StringToDevice(call.index, "IM2\r\n");
    std::vector<DeviceChannelInfo> table;
    const DeviceStatus status = ListYRecorderChannels(call, table);
    AskStatusLine(call.index);
    if (status == DEV_STATUS_CONTINUE)
        call.own.channelInfo = std::move(table);
    return status;
}

DriverAnswer YRecorderDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call, {.alarmWords = true}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (call.block.setClock && SelectDevice(call.index, SelectWaitSeconds) == OpenResult::Ok) {
        SetClockAtStart(call, SetYRecorderClock);
        DeselectDevice(call.index);
    }
    call.own.driverRuntime = std::make_unique<YRecorderPoll>();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer YRecorderDriver::GetData(const DriverCall& call)
{
    auto* const poll = dynamic_cast<YRecorderPoll*>(call.device.driverRuntime.get());
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer YRecorderDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer YRecorderDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return YRecorderAlarmLevels().SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, SetYRecorderClock);
    default:
        return NotHandled;
    }
}
