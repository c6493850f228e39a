#include "drivers/umb/umb_driver.h"

#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/umb/umb_discovery.h"
#include "drivers/umb/umb_poll.h"
#include "engine/devices/table/device_types.h"

#include <map>

namespace {

constexpr int DefaultId = 1;

int DecimalsOf(int channel)
{
    static const std::map<int, int> decimals{{310, 3}, {625, 2}, {640, 3}, {645, 4}, {840, 3}, {845, 4}};
    const auto found = decimals.find(channel);
    return found == decimals.end() ? 1 : found->second;
}

} // namespace

UMBDriver::UMBDriver() : PolledDriver("UMB", {DeviceType::UMB}) {}

DriverAnswer UMBDriver::SetDefaults(const DriverCall& call)
{
    DeviceSettings& device = call.ChangeSettings();
    device.interfaceType = InterfaceType::RS422A;
    device.channels = 0;
    device.timeout = 1;
    device.secAddress = DefaultId;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer UMBDriver::ReadLocalConfig(const DriverCall& call)
{
    if (!call.device.inUse && call.device.interfaceType == InterfaceType::COMPORT) {
        call.ChangeSettings().interfaceType = InterfaceType::RS422A;
        call.ChangeSettings().secAddress = DefaultId;
    }
    return DriverWithSettings::ReadLocalConfig(call);
}

DriverAnswer UMBDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames.clear();
    for (const UMBChannelInfo& channel : SettingsOf(call.own).PickedChannels())
        call.own.channelNames += QString::number(channel.number);
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer UMBDriver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] { return DoesUMBAnswer(call.index, SettingsOf(call.own).deviceClass); });
}

DriverAnswer UMBDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const UMBDeviceSettings& settings = SettingsOf(call.own);
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const std::optional<UMBDeviceSettings> found = DiscoverUMBChannels(call.index, settings.deviceClass);
    if (!found)
        return DEV_STATUS_ERROR;
    if (!found->HasSameChannels(settings))
        return DEV_STATUS_CONFIG_DIFFERS;
    call.own.channelInfo.clear();
    for (const UMBChannelInfo& channel : settings.PickedChannels()) {
        DeviceChannelInfo info = MakeChannelInfo(QString::number(channel.number), channel.unit);
        info.decimals = DecimalsOf(channel.number);
        call.own.channelInfo.push_back(std::move(info));
    }
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> UMBDriver::StartPoll(const DriverCall& call)
{
    return std::make_unique<UMBPoll>(SettingsOf(call.own));
}

DriverAnswer UMBDriver::OtherCommand(const DriverCall& call)
{
    if (call.block.code != DEV_CMD_SETUP_ITEMS)
        return NotHandled;
    call.own.setupItems.clear();
    for (const UMBChannelInfo& channel : SettingsOf(call.own).PickedChannels())
        call.own.setupItems += channel.name;
    return DEV_STATUS_CONTINUE;
}
