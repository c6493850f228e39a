#include "drivers/ke3706/ke3706_driver.h"

#include "drivers/cards/card_changes.h"
#include "drivers/ke2700/ke2700_memory.h"
#include "drivers/ke3706/ke3706_poll.h"
#include "drivers/ke3706/ke3706_setup.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int NetworkPort = 5025;
constexpr double DefaultTimeout = 1;
/// The instrument needs a rest between two connections.
constexpr double ReopenGapSeconds = 2;

} // namespace

KE3700Driver::KE3700Driver() : OutputWriterDriver("KE3700", {DeviceType::KE3706}) {}

DriverAnswer KE3700Driver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().address = NetworkPort;
    call.ChangeSettings().timeout = DefaultTimeout;
    return CardDriver::SetDefaults(call);
}

DriverAnswer KE3700Driver::GetChannelNames(const DriverCall& call)
{
    CardDriver::GetChannelNames(call);
    call.own.reopenGap = ReopenGapSeconds + SettingsOf(call.own).extraTime;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KE3700Driver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] { return IdentifyKE3700(call.index); });
}

DriverAnswer KE3700Driver::GetDeviceInfo(const DriverCall& call)
{
    return KE3700GetDeviceInfo(call, SettingsOf(call.own));
}

std::unique_ptr<SteppedPoll> KE3700Driver::StartPoll(const DriverCall&)
{
    return std::make_unique<KE3700Poll>();
}

DriverAnswer KE3700Driver::ListDigitalOutputs(const DriverCall& call)
{
    if (call.device.active)
        ListKE3700DigitalOutputs(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KE3700Driver::ListAnalogOutputs(const DriverCall& call)
{
    call.own.analogOutputCount = 0;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer KE3700Driver::OtherCommand(const DriverCall& call)
{
    if (call.block.code == DEV_CMD_DOWNLOAD)
        return KE2700DownloadBuffer(call);
    if (call.block.code == DEV_CMD_DEVICE_CONFIGURATION)
        return ConfigureCardChannels(call, KE3706Family(), SettingsOf(call.own).cards);
    return NotHandled;
}
