#include "engine/devices/commands/driver_registry.h"

#include "common/format.h"
#include "common/log/log.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

#include <array>

namespace {

/// Every type is the built-in driver's until another claims it.
std::array<int, DeviceTypeLimit> driverOfType = {};

std::vector<DriverDescriptor>& Drivers()
{
    static std::vector<DriverDescriptor> drivers = {
        {[](DeviceCommandBlock& block) { block.status = DEV_STATUS_CONTINUE; }, "Dummy Driver"}};
    return drivers;
}

} // namespace

int RegisterDriver(DriverDescriptor descriptor)
{
    if (DriverCount() >= MaxDrivers)
        return BuiltInDriverIndex;
    Drivers().push_back(std::move(descriptor));
    return DriverCount() - 1;
}

int DriverCount()
{
    return static_cast<int>(Drivers().size());
}

const DriverDescriptor& GetDriver(int driverIndex)
{
    return Drivers().at(driverIndex);
}

void InitAllDrivers()
{
    for (int driverIndex = 0; driverIndex < DriverCount(); ++driverIndex) {
        DeviceCommandBlock block(DEV_CMD_INIT_DRIVER, NoDevice);
        block.parameter = driverIndex;
        GetDriver(driverIndex).entry(block);
    }
}

void ClaimDeviceType(DeviceType type, int driverIndex)
{
    driverOfType.at(static_cast<std::size_t>(type)) = driverIndex;
}

int GetDriverIndexOfType(DeviceType type)
{
    const auto code = static_cast<std::size_t>(type);
    return code < driverOfType.size() ? driverOfType[code] : BuiltInDriverIndex;
}

bool IsDeviceTypeServed(DeviceType type)
{
    return GetDriverIndexOfType(type) != BuiltInDriverIndex;
}

void CallDriver(int deviceIndex, DeviceCommandBlock& block)
{
    const DeviceInterfaceData* device = nullptr;
    try {
        if (deviceIndex >= 0)
            device = &GetDevice(deviceIndex);
        GetDriver(device ? device->driverIndex : GetDriverIndexOfType(block.deviceType)).entry(block);
    } catch (...) {
        block.status = DEV_STATUS_EXCEPTION;
        // Or the sender would take the command for unknown, and report its own default work as a success.
        block.handled = true;
        WriteLogLine(
            Format("CallDriver--> %s didnr: %d , Cmd: %d", device ? device->name : QString(), deviceIndex, block.code));
    }
}
