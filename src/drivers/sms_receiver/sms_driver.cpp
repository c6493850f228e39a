#include "drivers/sms_receiver/sms_driver.h"

#include "common/log/log.h"
#include "common/texts.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/sms_receiver/sms_modem.h"
#include "drivers/sms_receiver/sms_poll.h"
#include "drivers/sms_receiver/texts.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int DefaultPort = 502;
constexpr double DefaultTimeout = 5;
constexpr double ReopenGapSeconds = 1;
constexpr double PortWaitSeconds = 5;

} // namespace

SMSDriver::SMSDriver() : PolledDriver("SMSDriver", {DeviceType::SMSDRV}) {}

DriverAnswer SMSDriver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 0;
    device.secAddress = 0;
    device.address = DefaultPort;
    device.timeout = DefaultTimeout;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer SMSDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    call.own.reopenGap = ReopenGapSeconds;
    return DEV_STATUS_CONTINUE;
}

DriverAnswer SMSDriver::TestDevice(const DriverCall& call)
{
    WriteTrace("TestDeviceConnection", call.device.name);
    bool isRefused = false;
    const DeviceStatus status = TestOpenedDevice(call, [&] {
        const std::optional<QByteArray> answer = PrepareSMSModem(call.index);
        isRefused = answer && !answer->contains("OK");
        if (isRefused) {
            WriteTrace(QString::fromLatin1(*answer), call.device.name);
            SetLastDeviceError(LoadResourceText(text::ModemInitialisationFailed));
        }
        return answer && !isRefused;
    });
    return isRefused ? DEV_STATUS_EXCEPTION : status;
}

DriverAnswer SMSDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    call.own.lastStatus = DEV_STATUS_CONTINUE;
    call.own.channelInfo.clear();
    const QStringList names = SettingsOf(call.own).ChannelNames();
    for (const SMSDRVChannelInfo& channel : SettingsOf(call.own).channels) {
        DeviceChannelInfo info = MakeChannelInfo(names.at(std::ssize(call.device.channelInfo)), channel.unit);
        info.decimals = channel.decimals;
        call.own.channelInfo.push_back(std::move(info));
    }
    return DEV_STATUS_CONTINUE;
}

std::unique_ptr<SteppedPoll> SMSDriver::StartPoll(const DriverCall& call)
{
    if (SelectDevice(call.index, PortWaitSeconds) == OpenResult::Ok) {
        if (PrepareSMSModem(call.index))
            AskSMSModem(call.index, "AT+CMGD=0,4");
        DeselectDevice(call.index);
    }
    return std::make_unique<SMSPoll>(call, SettingsOf(call.own));
}
