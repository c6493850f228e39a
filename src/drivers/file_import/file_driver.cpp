#include "drivers/file_import/file_driver.h"

#include "drivers/file_import/fd_thread.h"
#include "drivers/kit/device_channels.h"
#include "engine/devices/connection/device_connection.h"

namespace {

constexpr int ChannelDecimals = 2;

FDThread* WorkerOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<FDThread*>(device.driverRuntime.get());
}

} // namespace

DriverAnswer FileDriver::SetDefaults(const DriverCall& call)
{
    call.device.interfaceType = InterfaceType::INTERN;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer FileDriver::FreeDeviceData(const DriverCall& call)
{
    call.device.driverRuntime.reset();
    return DriverWithSettings::FreeDeviceData(call);
}

DriverAnswer FileDriver::ReadLocalConfig(const DriverCall& call)
{
    if (!call.device.inUse)
        call.device.interfaceType = InterfaceType::INTERN;
    return DriverWithSettings::ReadLocalConfig(call);
}

DriverAnswer FileDriver::GetChannelNames(const DriverCall& call)
{
    return PublishNumberedChannels(call);
}

DriverAnswer FileDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead) {
        MakeNumberedChannelTable(call.device, {.decimals = ChannelDecimals});
        call.device.scanChannelCount = call.device.channels;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FileDriver::PrepareMeasurement(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    if (device.openState != OpenState::Closed && !device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    AllocateScanRecords(device, device.channels);
    if (!WorkerOf(device))
        device.driverRuntime = std::make_unique<FDThread>();
    WorkerOf(device)->Prepare(call.index, SettingsOf(device));
    WorkerOf(device)->Start();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FileDriver::GetData(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    FDThread* const worker = WorkerOf(device);
    if (!worker)
        return DEV_STATUS_ERROR;
    if (!worker->TakeScan(GetScanRecord(device, 0)))
        return DEV_STATUS_BUSY;
    device.scanCount = 1;
    return DEV_STATUS_DONE;
}

DriverAnswer FileDriver::EndMeasurement(const DriverCall& call)
{
    if (FDThread* const worker = WorkerOf(call.device))
        worker->Stop();
    CloseDevice(call.index, {.force = true});
    FreeScanRecords(call.device);
    return DEV_STATUS_CONTINUE;
}
