#include "drivers/hp34970/hp34970_driver.h"

#include "common/time/clock.h"
#include "drivers/cards/texts.h"
#include "drivers/hp34970/hp34970_memory.h"
#include "drivers/hp34970/hp34970_poll.h"
#include "drivers/hp34970/hp34970_setup.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/kit/texts.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int NetworkPort = 5025;
constexpr double DefaultTimeout = 10;
constexpr double PortWaitSeconds = 5;
constexpr int LocalPauseMilliseconds = 100;
constexpr int LongestIdentification = 200;

bool IsOfFamily(const QByteArray& identification)
{
    constexpr std::array Models = {"34970A", "34980A", "34972A", "DAQ970A"};
    return std::ranges::any_of(Models, [&](const char* model) { return identification.contains(model); });
}

bool Identify(int index)
{
    StringToDevice(index, "*IDN?\n");
    const std::optional<QByteArray> reply = StringFromDevice(index, LongestIdentification);
    if (reply && !IsOfFamily(*reply))
        SetLastDeviceError(LoadResourceText(text::WrongIdentification));
    return reply && IsOfFamily(*reply);
}

} // namespace

HP34970Driver::HP34970Driver() : CardDriver("HP34970", Types()) {}

const std::vector<DeviceType>& HP34970Driver::Types()
{
    using enum DeviceType;
    static const std::vector<DeviceType> types{Model34970A, Model34980A, DAQ970A};
    return types;
}

DriverAnswer HP34970Driver::SetDefaults(const DriverCall& call)
{
    call.ChangeSettings().interfaceType = InterfaceType::ETHERNET;
    call.ChangeSettings().address = NetworkPort;
    call.ChangeSettings().timeout = DefaultTimeout;
    if (call.device.type == DeviceType::Model34970A)
        call.ChangeSettings().protocol = LinkProtocol::Rs232Converter;
    return CardDriver::SetDefaults(call);
}

DriverAnswer HP34970Driver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&] { return Identify(call.index); });
}

DriverAnswer HP34970Driver::GetDeviceInfo(const DriverCall& call)
{
    const DeviceStatus status = HP34970ReadDeviceInfo(call, SettingsOf(call.own));
    if (auto* const poll = dynamic_cast<HP34970Poll*>(call.device.driverRuntime.get()))
        poll->ForgetConfiguration();
    return status;
}

ScanRoom HP34970Driver::RoomForScans(const DriverCall& call) const
{
    const int channels = static_cast<int>(call.device.channelInfo.size());
    return {.channels = channels};
}

std::unique_ptr<SteppedPoll> HP34970Driver::StartPoll(const DriverCall& call)
{
    if (SelectDevice(call.index, PortWaitSeconds) != OpenResult::Ok)
        return nullptr;
    StartHP34970Scans(call.index, SettingsOf(call.own));
    DeselectDevice(call.index);
    return std::make_unique<HP34970Poll>();
}

DriverAnswer HP34970Driver::EndMeasurement(const DriverCall& call)
{
    const bool isConnected = call.device.openState == OpenState::Open && IsNetDeviceConnected(call.index);
    if (isConnected && call.device.interfaceType != InterfaceType::GPIB &&
        SelectDevice(call.index, PortWaitSeconds) == OpenResult::Ok) {
        StringToDevice(call.index, "SYSTEM:LOCAL\r\n");
        SleepMilliseconds(LocalPauseMilliseconds);
        DeselectDevice(call.index);
    }
    return CloseAndFreeScanRecords(call);
}

DriverAnswer HP34970Driver::OtherCommand(const DriverCall& call)
{
    return call.block.code == DEV_CMD_DOWNLOAD ? HP34970DownloadMemory(call) : NotHandled;
}
