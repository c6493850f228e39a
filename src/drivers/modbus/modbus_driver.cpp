#include "drivers/modbus/modbus_driver.h"

#include "common/strings/identifiers.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/setup_data.h"
#include "drivers/modbus/modbus_session.h"
#include "engine/devices/connection/device_connection.h"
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
        call.own.driverRuntime = std::make_unique<ModbusSession>(call.index, ModbusDriver::SettingsOf(call.own));
    return static_cast<ModbusSession&>(*call.device.driverRuntime);
}

} // namespace

DriverAnswer ModbusDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = 0;
    call.ChangeSettings().secAddress = 0;
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().protocol = LinkProtocol::Direct;
    PresetDeviceNetworkAddress(call.index);
    call.ChangeSettings().address = DefaultPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer ModbusDriver::GetChannelNames(const DriverCall& call)
{
    const std::chrono::duration<double> wait = std::chrono::milliseconds(SettingsOf(call.own).waitMilliseconds);
    call.own.reopenGap = std::max(call.device.reopenGap, wait.count());
    return PublishNumberedChannels(call);
}

DriverAnswer ModbusDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const ModbusSettings& settings = SettingsOf(call.own);
    MakeNumberedChannelTable(call, {.kind = RegisterChannelKind});
    for (std::size_t channel = 0; channel < std::min(call.device.channelInfo.size(), settings.readList.size());
         ++channel)
        call.own.channelInfo[channel].unit = settings.readList[channel].unit;
    if (call.device.serial.isEmpty())
        call.ChangeSettings().serial = FormatGuid(QUuid::createUuid());
    call.own.deviceScanInterval = settings.useFifo ? settings.samplePeriod : 0;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const DeviceStatus status = OpenWithScanRecords(call, {.records = ModbusSession::MaxFifoSamples});
    if (status != DEV_STATUS_CONTINUE) {
        TraceModbus(call.index, "PrepareMeasurement OpenDevice Error");
        return status;
    }
    call.own.requestBusy = 0;
    call.own.driverRuntime.reset();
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
    call.own.driverRuntime.reset(); // waits for a history read, which holds the connection
    call.own.requestBusy = 0;
    const ModbusSettings& settings = SettingsOf(call.own);
    // A device that is opened for each scan is closed between them.
    if (!settings.coilsAtStop.isEmpty() && call.device.openState == OpenState::Closed &&
        call.device.autoRun.openOnDemand != 0)
        OpenDevice(call.index, OpenForMeasurement);
    WriteModbusCoilList(call.index, settings, settings.coilsAtStop);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer ModbusDriver::ListDigitalOutputs(const DriverCall& call)
{
    const std::vector<ModbusChannelInfo>& list = SettingsOf(call.own).writeList;
    for (int number = 0; number < std::ssize(list); ++number) {
        if (list[number].outputKind != ModbusOutputKind::Analog && list[number].CanBeWritten())
            RegisterDigitalOutput(MakeDigitalOutput(call.index, number));
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer ModbusDriver::ListAnalogOutputs(const DriverCall& call)
{
    const std::vector<ModbusChannelInfo>& list = SettingsOf(call.own).writeList;
    call.own.analogOutputCount = 0;
    for (int number = 0; number < std::ssize(list); ++number) {
        if (list[number].outputKind == ModbusOutputKind::Analog && list[number].CanBeWritten()) {
            AddAnalogOutput(MakeAnalogOutput(call.index, number, Format("AO%d", number + 1)));
            ++call.own.analogOutputCount;
        }
    }
    return DEV_STATUS_CONTINUE;
}

OutputProgress ModbusDriver::StepOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    return SessionOf(call).WriteOutputs(call, job);
}

DriverAnswer ModbusDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_ITEMS:
        for (const ModbusChannelInfo& entry : SettingsOf(call.own).readList)
            call.own.setupItems += entry.tag;
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RETRIES_EXHAUSTED:
        SessionOf(call).GiveUpHistory();
        return DEV_STATUS_CONTINUE;
    default:
        return NotHandled;
    }
}

DriverAnswer ModbusDriver::TypeCommand(DeviceCommandBlock& block)
{
    return ShowSetupWithoutDevice(block);
}
