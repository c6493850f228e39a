#include "engine/devices/commands/command_processor.h"

#include "common/connector.h"
#include "common/painted_waits.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/commands/served_devices.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_table.h"
#include "engine/settings/program/settings.h"

#include <algorithm>

namespace {

struct CommandRange {
    DeviceCommand first;
    DeviceCommand last;

    bool Contains(DeviceCommand code) const { return code >= first && code <= last; }
};

constexpr CommandRange RecordedDataRange{DEV_CMD_FILE_OPEN, DEV_CMD_FILE_CLOSE_WRITE};

constexpr CommandRange DriverRanges[] = {
    {DEV_CMD_GET_DATA, DEV_CMD_GET_DATA},         {DEV_CMD_GET_DEVICE_INFO, DEV_CMD_GET_DEVICE_INFO},
    {DEV_CMD_SETUP_EXPORT, DEV_CMD_SETUP_EDIT},   {DEV_CMD_PREPARE_MEASUREMENT, DEV_CMD_PREPARE_MEASUREMENT},
    {DEV_CMD_END_MEASUREMENT, DEV_CMD_SET_CLOCK}, {DEV_CMD_ALARM_ACK, DEV_CMD_DEVICE_CONFIGURATION},
    {DEV_CMD_SET_MARKER, DEV_CMD_RECONNECTED},
};

bool IsForOneDriver(DeviceCommand code)
{
    return code >= DEV_CMD_COPY_DEVICE ||
           std::ranges::any_of(DriverRanges, [code](const CommandRange& range) { return range.Contains(code); });
}

void WriteOutputsOnDemand(DeviceCommandBlock& block)
{
    const int index = block.deviceIndex;
    const DeviceInterfaceData& device = GetDevice(index);
    if (device.autoRun.openOnDemand) {
        if (const OpenResult opened = OpenDevice(index, OpenWithoutWaiting); opened != OpenResult::Ok) {
            block.status = opened == OpenResult::Connecting ? DEV_STATUS_NOT_AVAILABLE : DEV_STATUS_ERROR;
            return;
        }
    }
    CallDriver(index, block);
    if (device.autoRun.openOnDemand && device.measurementHold == OutputState::None)
        CloseDevice(index);
}

/// Also a device that is open only for its scans gets the driver's last commands, such as the release of its keys.
void EndMeasurementOnDemand(DeviceCommandBlock& block)
{
    const int index = block.deviceIndex;
    const DeviceInterfaceData& device = GetDevice(index);
    const bool wasReached = !device.scanValues.empty() && !device.reported;
    const bool opened = device.autoRun.openOnDemand && device.openState == OpenState::Closed && wasReached &&
                        OpenDevice(index) == OpenResult::Ok;
    CallDriver(index, block);
    if (opened && device.openState == OpenState::Open)
        CloseDevice(index);
}

void PrepareRecordFor(DeviceCommand code, int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (code == DEV_CMD_PREPARE_MEASUREMENT) {
        device.autoRunBusy = false;
    } else if (code == DEV_CMD_GET_CHANNEL_NAMES) {
        if (!IsDeviceInUse(index))
            device.deviceInfoRead = false;
        FormatDeviceName(device);
    }
}

void SendToDriver(DeviceCommandBlock& block)
{
    if (block.code == DEV_CMD_FILL_GAP && !IsGapFillingAfterReconnectOn())
        return;
    const ServedDevice served(block.deviceIndex);
    if (block.deviceIndex >= 0 && block.deviceIndex <= MaxDevices) {
        if (block.code == DEV_CMD_WRITE_OUTPUTS)
            return WriteOutputsOnDemand(block);
        if (block.code == DEV_CMD_END_MEASUREMENT)
            return EndMeasurementOnDemand(block);
        PrepareRecordFor(block.code, block.deviceIndex);
    }
    CallDriver(block.deviceIndex, block);
}

} // namespace

void ProcessDeviceCommand(CProject* project, DeviceCommandBlock& block)
{
    block.project = project;
    block.status = DEV_STATUS_CONTINUE;
    block.handled = false;
    if (RecordedDataRange.Contains(block.code))
        return Connected<RecordedDataCommands>().Process(block);
    const PaintedWaits waits;
    if (IsForOneDriver(block.code))
        SendToDriver(block);
}

DeviceStatus SendDeviceCommand(DeviceCommand code, int deviceIndex)
{
    DeviceCommandBlock block(code, deviceIndex);
    ProcessDeviceCommand(nullptr, block);
    return block.status;
}

bool IsGapFillingAfterReconnectOn()
{
    return Settings()->gapFilling.afterReconnect;
}
