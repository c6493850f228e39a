#include "drivers/ke2700/ke2700_driver.h"

#include "common/time/clock.h"
#include "drivers/cards/card_changes.h"
#include "drivers/ke2700/ke2700_identification.h"
#include "drivers/ke2700/ke2700_memory.h"
#include "drivers/ke2700/ke2700_poll.h"
#include "drivers/ke2700/ke2700_setup.h"
#include "drivers/kit/recorder/recorder_clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int NetworkPort = 1394;
constexpr double PortWaitSeconds = 5;
constexpr int ResetPauseMilliseconds = 100;
constexpr int ClosePauseMilliseconds = 200;

void Send(int index, const QByteArray& command)
{
    StringToDevice(index, command + "\r\n");
}

bool SetClock(const DriverCall& call, bool, const std::stop_token&)
{
    const TimeFields now = SplitTimeValue(GetLocalTimeSeconds());
    Send(call.index, FormatBytes("SYSTem:TIME %02d,%02d,%02d", now.hour, now.minute, now.second));
    Send(call.index, FormatBytes("SYSTem:DATE %02d,%02d,%02d", now.year, now.month, now.day));
    return true;
}

} // namespace

KE2700Driver::KE2700Driver() : OutputWriterDriver("KE2700", Types()) {}

const std::vector<DeviceType>& KE2700Driver::Types()
{
    using enum DeviceType;
    static const std::vector<DeviceType> types{KE2700, KE2701, KE2750};
    return types;
}

DriverAnswer KE2700Driver::SetDefaults(const DriverCall& call)
{
    const bool onNetwork = call.device.type == DeviceType::KE2701;
    call.ChangeSettings().interfaceType = onNetwork ? InterfaceType::ETHERNET : InterfaceType::COMPORT;
    if (onNetwork)
        call.ChangeSettings().address = NetworkPort;
    return CardDriver::SetDefaults(call);
}

DriverAnswer KE2700Driver::TestDevice(const DriverCall& call)
{
    return KE2700TestDevice(call);
}

DriverAnswer KE2700Driver::GetDeviceInfo(const DriverCall& call)
{
    return KE2700GetDeviceInfo(call, SettingsOf(call.own));
}

// A measurement

std::unique_ptr<SteppedPoll> KE2700Driver::StartPoll(const DriverCall& call)
{
    SettingsOf(call.own).holdsRelays = true;
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return nullptr;
    Send(call.index, KE2700ScanFormat);
    if (call.device.interfaceType != InterfaceType::GPIB && !SettingsOf(call.own).options.Has(KEOption::EmulatingDAQ))
        Send(call.index, "SYSTEM:RWLOCK");
    SetClockAtStart(call, SetClock);
    DeselectDevice(call.index);
    return std::make_unique<KE2700Poll>();
}

DriverAnswer KE2700Driver::EndMeasurement(const DriverCall& call)
{
    if (call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index) &&
        SelectDevice(call.index, PortWaitSeconds) == OpenResult::Ok) {
        Send(call.index, "DISPLAY:ENABLE ON");
        Send(call.index, "ROUT:SCAN:LSEL NONE");
        SleepMilliseconds(ResetPauseMilliseconds);
        Send(call.index, "*RST");
        if (call.device.interfaceType != InterfaceType::GPIB)
            Send(call.index, "SYSTEM:LOCAL");
        ResetKE2700DigitalOutputs(call.index, SettingsOf(call.own));
        RestoreKE2700DigitalOutputs(call);
        SleepMilliseconds(ClosePauseMilliseconds);
        DeselectDevice(call.index);
    }
    return CloseAndFreeScanRecords(call);
}

// Outputs

DriverAnswer KE2700Driver::ListDigitalOutputs(const DriverCall& call)
{
    return ListKE2700DigitalOutputs(call, SettingsOf(call.own));
}

DriverAnswer KE2700Driver::ListAnalogOutputs(const DriverCall& call)
{
    return ListKE2700AnalogOutputs(call, SettingsOf(call.own));
}

DriverAnswer KE2700Driver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return KE2700DownloadBuffer(call);
    case DEV_CMD_DEVICE_CONFIGURATION:
        return ConfigureCardChannels(call, SettingsOf(call.own).Family(), SettingsOf(call.own).cards);
    default:
        return NotHandled;
    }
}
