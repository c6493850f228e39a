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
    call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    const DriverAnswer answer = DriverWithSettings::SetDefaults(call);
    SettingsOf(call.own).asciiImport = PresetAsciiImportSettings();
    return answer;
}

DriverAnswer FileDriver::FreeDeviceData(const DriverCall& call)
{
    call.own.driverRuntime.reset();
    return DriverWithSettings::FreeDeviceData(call);
}

DriverAnswer FileDriver::ReadLocalConfig(const DriverCall& call)
{
    if (!call.device.inUse)
        call.ChangeSettings().interfaceType = InterfaceType::INTERN;
    return DriverWithSettings::ReadLocalConfig(call);
}

DriverAnswer FileDriver::GetChannelNames(const DriverCall& call)
{
    return PublishNumberedChannels(call);
}

DriverAnswer FileDriver::GetDeviceInfo(const DriverCall& call)
{
    if (!call.device.deviceInfoRead) {
        MakeNumberedChannelTable(call, {.decimals = ChannelDecimals});
        call.own.scanChannelCount = call.device.channels;
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FileDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    AllocateScanRecords(call.own, call.device.channels);
    if (!WorkerOf(call.device))
        call.own.driverRuntime = std::make_unique<FDThread>();
    WorkerOf(call.device)->Prepare(call.index, SettingsOf(call.own));
    WorkerOf(call.device)->Start();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer FileDriver::GetData(const DriverCall& call)
{
    FDThread* const worker = WorkerOf(call.device);
    if (!worker)
        return DEV_STATUS_ERROR;
    if (!worker->TakeScan(GetScanRecord(call.own, 0)))
        return DEV_STATUS_BUSY;
    call.own.scanCount = 1;
    return DEV_STATUS_DONE;
}

DriverAnswer FileDriver::EndMeasurement(const DriverCall& call)
{
    if (FDThread* const worker = WorkerOf(call.device))
        worker->Stop();
    CloseDevice(call.index, {.force = true});
    FreeScanRecords(call.own);
    return DEV_STATUS_CONTINUE;
}
