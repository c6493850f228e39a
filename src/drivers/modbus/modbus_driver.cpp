#include "drivers/modbus/modbus_driver.h"

#include "common/strings/identifiers.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/modbus/modbus_session.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_table.h"

#include <QUuid>

namespace {

constexpr int RegisterChannelKind = 4;

/// Outputs can be written without a measurement, so the first use makes one.
ModbusSession& SessionOf(const DriverCall& call)
{
    if (!dynamic_cast<ModbusSession*>(call.device.driverRuntime.get()))
        call.device.driverRuntime = std::make_unique<ModbusSession>(call.index, ModbusDriver::SettingsOf(call.device));
    return static_cast<ModbusSession&>(*call.device.driverRuntime);
}

} // namespace

DriverAnswer ModbusDriver::SetDefaults(const DriverCall& call)
{
    call.device.channels = 0;
    call.device.secAddress = 0;
    call.device.interfaceType = InterfaceType::ETHERNET;
    call.device.protocol = LinkProtocol::Direct;
    PresetDeviceNetworkAddress(call.index);
    call.device.address = DefaultPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer ModbusDriver::GetChannelNames(const DriverCall& call)
{
    const std::chrono::duration<double> wait = std::chrono::milliseconds(SettingsOf(call.device).waitMilliseconds);
    call.device.reopenGap = std::max(call.device.reopenGap, wait.count());
    return PublishNumberedChannels(call);
}

DriverAnswer ModbusDriver::GetDeviceInfo(const DriverCall& call)
{
    DeviceInterfaceData& device = call.device;
    if (device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const ModbusSettings& settings = SettingsOf(device);
    MakeNumberedChannelTable(device, {.kind = RegisterChannelKind});
    for (std::size_t channel = 0; channel < std::min(device.channelInfo.size(), settings.readList.size()); ++channel)
        device.channelInfo[channel].unit = settings.readList[channel].unit;
    if (device.serial.isEmpty())
        device.serial = FormatGuid(QUuid::createUuid());
    device.deviceScanInterval = settings.useFifo ? settings.samplePeriod : 0;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const DeviceStatus status = OpenWithScanRecords(call, ModbusSession::MaxFifoSamples);
    if (status != DEV_STATUS_CONTINUE) {
        TraceModbus(call.index, "PrepareMeasurement OpenDevice Error");
        return status;
    }
    call.device.requestBusy = 0;
    call.device.driverRuntime.reset();
    SessionOf(call).Begin(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::GetData(const DriverCall& call)
{
    return SessionOf(call).GetData(call);
}

DriverAnswer ModbusDriver::KeepAlive(const DriverCall& call)
{
    SessionOf(call).KeepAlive(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::EndMeasurement(const DriverCall& call)
{
    call.device.driverRuntime.reset(); // waits for a history read, which holds the connection
    call.device.requestBusy = 0;
    if (call.device.openState == OpenState::Open)
        WriteModbusCoilList(call.index, SettingsOf(call.device).coilsAtStop);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer ModbusDriver::ListDigitalOutputs(const DriverCall& call)
{
    const std::vector<ModbusChannelInfo>& list = SettingsOf(call.device).writeList;
    for (int number = 0; number < std::ssize(list); ++number) {
        if (list[number].outputKind != ModbusOutputKind::Analog)
            RegisterDigitalOutput(MakeDigitalOutput(call.index, number));
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::ListAnalogOutputs(const DriverCall& call)
{
    const std::vector<ModbusChannelInfo>& list = SettingsOf(call.device).writeList;
    call.device.analogOutputCount = 0;
    for (int number = 0; number < std::ssize(list); ++number) {
        if (list[number].outputKind == ModbusOutputKind::Analog) {
            AddAnalogOutput(MakeAnalogOutput(call.index, number, Format("AO%d", number + 1)));
            ++call.device.analogOutputCount;
        }
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::SwitchDigitalOutputs(const DriverCall& call)
{
    return QueueDigitalOutputJob(call);
}

DriverAnswer ModbusDriver::WriteOutputValue(const DriverCall& call)
{
    return QueueAnalogOutputJob(call);
}

DriverAnswer ModbusDriver::WriteOutputs(const DriverCall& call)
{
    const DeviceStatus status =
        WriteOutputJobs(call, [&](DeviceOutputInfo& job) { return SessionOf(call).WriteOutputs(call, job); });
    // Outside a measurement the settings may be edited before the next output.
    if (status != DEV_STATUS_NOT_AVAILABLE && call.device.scanValues.empty())
        call.device.driverRuntime.reset();
    return status;
}

DriverAnswer ModbusDriver::OtherCommand(DeviceCommandBlock& block)
{
    if (block.deviceIndex < 0)
        return NotHandled;
    DeviceInterfaceData& device = GetDevice(block.deviceIndex);
    switch (block.code) {
    case DEV_CMD_SETUP_ITEMS:
        for (const ModbusChannelInfo& entry : SettingsOf(device).readList)
            device.setupItems += entry.tag;
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RETRIES_EXHAUSTED:
        SessionOf({block.deviceIndex, device, block}).GiveUpHistory();
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}
