#include "drivers/m300/m300_driver.h"

#include "drivers/cards/card_changes.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/m300/m300_link.h"
#include "drivers/m300/m300_poll.h"
#include "drivers/m300/m300_setup.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"

#include <QScopeGuard>

namespace {

constexpr double DefaultTimeout = 5;
constexpr double PortWaitSeconds = 5;

/// With the device selected for `talk`, if that is possible.
void TalkTo(const DriverCall& call, const std::function<void(M300Setup&)>& talk)
{
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return;
    const auto deselect = qScopeGuard([&call] { DeselectDevice(call.index); });
    M300Setup setup(call.index);
    talk(setup);
}

/// A script need not open a device that is being measured. The measurement is off the link while this lives.
std::unique_ptr<OpenedDevice> BorrowForScript(const DriverCall& call)
{
    const bool isMeasured = call.device.inUse && call.device.onlineSuspendCount == 0;
    return isMeasured ? std::make_unique<OpenedDevice>(call.index) : nullptr;
}

} // namespace

M300Driver::M300Driver() : CardDriver("M300", {DeviceType::M300}) {}

DriverAnswer M300Driver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    // The device is always found through its port mapper; this is for the test whether it is there at all.
    call.ChangeSettings().address = Vxi11Client::PortMapperPort;
    call.ChangeSettings().timeout = DefaultTimeout;
    return CardDriver::SetDefaults(call);
}

DriverAnswer M300Driver::Open(const DriverCall& call)
{
    return M300Link::Of(call.index).Open(call);
}

DriverAnswer M300Driver::Close(const DriverCall& call)
{
    M300Link::Of(call.index).Close();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer M300Driver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] {
        M300Setup setup(call.index);
        return setup.Write("*IDN?\n") && setup.ReadLine();
    });
}

DriverAnswer M300Driver::GetDeviceInfo(const DriverCall& call)
{
    return M300GetDeviceInfo(call, SettingsOf(call.own));
}

std::unique_ptr<SteppedPoll> M300Driver::StartPoll(const DriverCall& call)
{
    TalkTo(call, StartM300Scans);
    return std::make_unique<M300Poll>();
}

DriverAnswer M300Driver::EndMeasurement(const DriverCall& call)
{
    if (call.device.openState == OpenState::Open && M300Link::Of(call.index).client.IsOpen()) {
        TalkTo(call, [&call](M300Setup& setup) {
            M300Link::Of(call.index).client.Abandon();
            for (const char* command : {"*RST", "SYSTEM:RWLOCK OFF", "SYSTEM:LOCAL"})
                setup.Send(command);
        });
    }
    return CloseAndFreeScanRecords(call);
}

DriverAnswer M300Driver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_RECONNECT:
        return static_cast<DeviceStatus>(M300Link::Of(call.index).Reconnect(call));
    case DEV_CMD_DEVICE_CONFIGURATION:
        return ConfigureCardChannels(call, M300Family(), SettingsOf(call.own).cards);
    case DEV_CMD_SCRIPT_SEND_STRING: {
        const auto borrowed = BorrowForScript(call);
        return M300Setup(call.index).Write(call.block.bytes) ? DEV_STATUS_CONTINUE : DEV_STATUS_CONFIG_PROBLEM;
    }
    case DEV_CMD_SCRIPT_RECEIVE_STRING: {
        const auto borrowed = BorrowForScript(call);
        const std::optional<QByteArray> reply = M300Setup(call.index).ReadLine(std::max(call.block.parameter, 1));
        call.block.bytes = reply.value_or(QByteArray());
        return reply ? DEV_STATUS_CONTINUE : DEV_STATUS_CONFIG_PROBLEM;
    }
    default:
        return NotHandled;
    }
}
