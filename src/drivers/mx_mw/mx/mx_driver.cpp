#include "drivers/mx_mw/mx/mx_driver.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/time/clock.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/device_jobs.h"
#include "drivers/kit/opened_device.h"
#include "drivers/mx_mw/mx/mx_acquisition.h"
#include "drivers/mx_mw/mx/mx_alarm_levels.h"
#include "drivers/mx_mw/mx/mx_clock.h"
#include "drivers/mx_mw/mx/mx_configuration.h"
#include "drivers/mx_mw/mx/mx_setup_transfer.h"
#include "drivers/mx_mw/setup/mx_output_lists.h"
#include "engine/acquisition/manager/unattended_start.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/interfaces/measurement_control.h"

namespace {

MXAcquisition* AcquisitionOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<MXAcquisition*>(device.driverRuntime.get());
}

bool DoesUnitAnswer(int index)
{
    const OpenedDevice opened(index);
    ZelkMxStatus status{};
    return opened && MXUnit::Of(index).Call(&ZelkMxFunctions::getStatus, &status);
}

/// Sets the unit up for the open device.
std::unique_ptr<MXAcquisition> BeginMeasurement(const DriverCall& call, const MXDeviceConfig& settings)
{
    MXUnit& unit = MXUnit::Of(call.index);
    auto acquisition = std::make_unique<MXAcquisition>();
    const bool begun =
        unit.Connect(call.device) == 0 && unit.Call(&ZelkMxFunctions::setTimeout, MXUnit::SetupTimeout) &&
        unit.Call(&ZelkMxFunctions::setClock) && InitDevice(call, settings, true) && acquisition->Begin(call, settings);
    return begun ? std::move(acquisition) : nullptr;
}

} // namespace

MXDriver::MXDriver() : OutputWriterDriver("DARWIN", {DeviceType::MX100}) {}

// Settings

DriverAnswer MXDriver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().channels = 0;
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().address = MXUnit::Port;
    if (call.device.netAddress.isEmpty())
        call.ChangeSettings().netAddress = "0.0.0.0";
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer MXDriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    const MXDeviceConfig::Card card = SettingsOf(target).card;
    const DriverAnswer answer = DriverWithSettings::CopySettings(call, target);
    SettingsOf(target).card = card;
    return answer;
}

DriverAnswer MXDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames.clear();
    for (const int channel : SettingsOf(call.own).InputChannels())
        call.own.channelNames += Format("%02d", channel);
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

// The connection

DriverAnswer MXDriver::Open(const DriverCall& call)
{
    // Outputs outside a measurement open the device too, perhaps on the measurement thread. Their job connects.
    if (call.device.busyMark && !call.device.inUse && call.device.openState != OpenState::Acquired)
        return DEV_STATUS_CONTINUE;
    return MXUnit::Of(call.index).Connect(call.device) == 0 ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer MXDriver::Close(const DriverCall& call)
{
    MXUnit::Of(call.index).Disconnect();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MXDriver::TestDevice(const DriverCall& call)
{
    constexpr int UnattendedAttempts = 7;
    constexpr double PauseSeconds = 10;
    // Without the library it is no use to test the device again.
    if (!LoadMXLibraries())
        return DEV_STATUS_REFUSED;
    TestDeviceLinkCommand(call.block);
    if (call.block.status != DEV_STATUS_CONTINUE)
        return call.block.status;
    if (!Connected<MeasurementControl>().IsStartingUnattended())
        return DoesUnitAnswer(call.index) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
    // After a power cut, the unit may still be starting as well.
    for (int attempt = 1; !DoesUnitAnswer(call.index); ++attempt) {
        if (attempt >= UnattendedAttempts || !WaitUnlessPaused(PauseSeconds))
            return DEV_STATUS_REFUSED;
    }
    return DEV_STATUS_CONTINUE;
}

// A measurement

DriverAnswer MXDriver::GetDeviceInfo(const DriverCall& call)
{
    if (MXAcquisition* const acquisition = AcquisitionOf(call.device))
        acquisition->NoteNewSetup();
    return MXGetDeviceInfo(call, SettingsOf(call.own));
}

DriverAnswer MXDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && AcquisitionOf(call.device))
        return DEV_STATUS_CONTINUE;
    if (OpenWithScanRecords(call, {.records = MXAcquisition::MostRecords, .alarmWords = true}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    std::unique_ptr<MXAcquisition> acquisition =
        Guarded("MX PrepareMeasurement", [&] { return BeginMeasurement(call, SettingsOf(call.own)); });
    if (!acquisition) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    call.own.deviceScanInterval = acquisition->ShortestInterval();
    call.own.driverRuntime = std::move(acquisition);
    call.own.lastClockSetTime = GetLocalTimeSeconds();
    call.own.lastClockCheckTime = GetLocalTimeSeconds();
    call.own.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MXDriver::GetData(const DriverCall& call)
{
    MXAcquisition* const acquisition = AcquisitionOf(call.device);
    return acquisition ? acquisition->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer MXDriver::KeepAlive(const DriverCall& call)
{
    if (MXAcquisition* const acquisition = AcquisitionOf(call.device))
        acquisition->KeepAlive(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MXDriver::EndMeasurement(const DriverCall& call)
{
    constexpr int ClosingTimeout = 5;
    MXUnit& unit = MXUnit::Of(call.index);
    unit.Call(&ZelkMxFunctions::stopFifo);
    unit.Call(&ZelkMxFunctions::setTimeout, ClosingTimeout);
    call.own.lastAccessTime = 0;
    return CloseAndFreeScanRecords(call);
}

// Outputs

DriverAnswer MXDriver::ListDigitalOutputs(const DriverCall& call)
{
    if (call.device.active)
        RegisterMXDigitalOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer MXDriver::ListAnalogOutputs(const DriverCall& call)
{
    if (call.device.active)
        RegisterMXAnalogOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

// Requests

DriverAnswer MXDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_RECONNECT:
        // The polls do that.
        return static_cast<DeviceStatus>(OpenResult::NotPossible);
    case DEV_CMD_SETUP_EXPORT:
        return SaveMXSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return MXRestoreSetup(call);
    case DEV_CMD_SETUP_ITEMS:
        return GetMXSetupItems(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return MXSetDeviceParameters(call);
    case DEV_CMD_SET_CLOCK:
        return SetMXClockWhenDue(call);
    default:
        return NotHandled;
    }
}
