#include "drivers/wt/wt_driver.h"

#include "common/log/log.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/start_messages.h"
#include "drivers/kit/texts.h"
#include "drivers/wt/texts.h"
#include "drivers/wt/wt_exchange.h"
#include "drivers/wt/wt_items.h"
#include "drivers/wt/wt_models.h"
#include "drivers/wt/wt_poll.h"
#include "drivers/wt/wt_preparation.h"
#include "drivers/wt/wt_setup.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"

namespace {

using enum DeviceType;

constexpr double SelectWaitSeconds = 30;
constexpr double DrainTimeout = 0.2;
constexpr int MostDrainedLines = 100;

WTPoll* PollOf(const DeviceInterfaceData& device)
{
    return dynamic_cast<WTPoll*>(device.driverRuntime.get());
}

/// The instruments that can be reached by messages. A WT3000 on USB needs the maker's own driver.
bool TakesMessages(const DeviceSettings& device)
{
    return IsNewerWT(device.type) && !IsAnyTypeOf(device.type, {WT1600, WT3000});
}

/// What an earlier request has left.
void DrainReplies(int index)
{
    if (WTTransportOf(GetDevice(index)) == WTTransport::Messages)
        return;
    const double before = SetDeviceTimeout(index, DrainTimeout);
    for (int count = 0; count < MostDrainedLines; ++count) {
        const std::optional<QByteArray> line = WTReceiveReply(index, 200);
        if (!line)
            break;
        WriteTrace(FromCodePage(*line), "WT Additional data");
    }
    SetDeviceTimeout(index, before);
}

bool IsIdentificationOf(DeviceType type, const QByteArray& identification)
{
    if (IsWT330Family(type))
        return identification.contains("WT3");
    return identification.contains(type == WT1800 ? "WT18" : type == WT5000 ? "WT50" : "760");
}

DeviceStatus WTTestDevice(const DriverCall& call)
{
    const DeviceInterfaceData& device = call.device;
    if (device.interfaceType == InterfaceType::USB && !TakesMessages(device)) {
        ReportStartProblem(LoadResourceText(text::RuntimeLibrariesMissing));
        return DEV_STATUS_ERROR;
    }
    if (device.interfaceType == InterfaceType::ETHERNET) {
        PingDeviceCommand(call.block);
        if (call.block.status != DEV_STATUS_CONTINUE)
            return call.block.status;
    }
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    DrainReplies(call.index);
    const std::optional<QByteArray> identification = WTAsk(call.index, "*IDN?\r\n");
    if (!identification)
        return DEV_STATUS_ERROR;
    if (!IsIdentificationOf(device.type, *identification))
        SetLastDeviceError(LoadResourceText(text::WrongIdentification));
    WTAsk(call.index, ":STATUS:ERROR?\r\n");
    WTAsk(call.index, ":SYSTem:SERial?\r\n");
    return DEV_STATUS_CONTINUE;
}

} // namespace

WTDriver::WTDriver()
    : DriverWithSettings("DPMWT", {DPM2531, WT110, WT130, WT200, WT210, WT230, WT1010, WT1030, WT1030M, WT2010, WT2030,
                                   WT1600, WT3000, WT500, WT1800, WT310, WT330, WT5000})
{
}

DriverAnswer WTDriver::SetDefaults(const DriverCall& call)
{
    if (!IsNewerWT(call.device.type))
        return NotHandled;
    DriverWithSettings::SetDefaults(call);
    DeviceSettings& settings = call.ChangeSettings();
    settings.interfaceType = InterfaceType::ETHERNET;
    settings.address = 1;
    settings.timeout = 1.0;
    settings.netAddress = "0.0.0.0";
    settings.channels = WTNormalItems;
    PresetDeviceNetworkAddress(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WTDriver::ReadLocalConfig(const DriverCall& call)
{
    if (!IsNewerWT(call.device.type))
        return NotHandled;
    return DriverWithSettings::ReadLocalConfig(call);
}

DriverAnswer WTDriver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    return IsNewerWT(call.device.type) ? DriverWithSettings::CopySettings(call, target) : NotHandled;
}

DriverAnswer WTDriver::GetChannelNames(const DriverCall& call)
{
    const DeviceType type = call.device.type;
    if (IsNewerWT(type)) {
        call.own.channelNames = MakeWTChannelNames(type, SettingsOf(call.own));
        call.ChangeSettings().usbId = SettingsOf(call.own).usbId;
    } else if (IsWT1030Family(type)) {
        call.own.channelNames = WTItemCodeTable(type);
    } else {
        constexpr int OlderChannels = 14;
        SetDefaultChannelNames(call.index, OlderChannels);
    }
    if (!call.device.inUse)
        call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WTDriver::Open(const DriverCall& call)
{
    if (WTTransportOf(call.device) != WTTransport::Messages)
        return NotHandled;
    if (!PollOf(call.device))
        call.own.driverRuntime = std::make_unique<WTPoll>(WTTransport::Messages);
    std::unique_ptr<TmcLink>& link = PollOf(call.device)->link;
    if (link && link->IsUp())
        return DEV_STATUS_CONTINUE;
    // The device layer restores a connection only for a device that has a place for one.
    InitNetworkDevice(call.index);
    link = TakesMessages(call.device) ? TmcLink::Open(call.device, SettingsOf(call.own).usbId) : nullptr;
    if (!link)
        WriteTrace("TMC Init Error", call.device.name);
    return link ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer WTDriver::Close(const DriverCall& call)
{
    WTPoll* const poll = PollOf(call.device);
    if (!poll || !poll->link)
        return NotHandled;
    poll->link.reset();
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WTDriver::Login(const DriverCall& call)
{
    constexpr int LongestLine = 200;
    const DeviceInterfaceData& device = call.device;
    if (!IsNewerWT(device.type) || device.interfaceType != InterfaceType::ETHERNET ||
        device.protocol == LinkProtocol::Rs232Converter || WTTransportOf(device) == WTTransport::Messages)
        return DEV_STATUS_CONTINUE;
    const WTSettings& settings = SettingsOf(call.own);
    const auto answer = [&](const QString& text) {
        return WTSendCommand(call.index, ToCodePage(text) + "\r\n", WTAcknowledge::Expected, TextSecrecy::Secret) &&
               WTReceiveReply(call.index, LongestLine);
    };
    const bool isGreeted = WTReceiveReply(call.index, LongestLine).has_value();
    if ((!isGreeted && device.type == WT5000) || (isGreeted && answer(settings.user) && answer(settings.password)))
        return DEV_STATUS_CONTINUE;
    SetLastDeviceError(LoadResourceText(text::InvalidDeviceLogin));
    return DEV_STATUS_ERROR;
}

DriverAnswer WTDriver::TestDevice(const DriverCall& call)
{
    return IsNewerWT(call.device.type) ? DriverAnswer(WTTestDevice(call)) : NotHandled;
}

DriverAnswer WTDriver::GetDeviceInfo(const DriverCall& call)
{
    return call.device.deviceInfoRead ? DEV_STATUS_CONTINUE : ReadWTDeviceInfo(call);
}

DriverAnswer WTDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    if (std::ssize(call.device.channelInfo) != call.device.channels && ReadWTDeviceInfo(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.driverRuntime = std::make_unique<WTPoll>(WTTransportOf(call.device));
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (SelectDevice(call.index, SelectWaitSeconds) != OpenResult::Ok) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    PrepareWTMeasurement(call);
    DeselectDevice(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer WTDriver::GetData(const DriverCall& call)
{
    WTPoll* const poll = PollOf(call.device);
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer WTDriver::EndMeasurement(const DriverCall& call)
{
    if (SelectDevice(call.index) == OpenResult::Ok)
        LockWTPanel(call, false);
    return CloseAndFreeScanRecords(call);
}

DriverAnswer WTDriver::OtherCommand(const DriverCall& call)
{
    DeviceCommandBlock& block = call.block;
    switch (block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ReceiveWTSetup(call);
    case DEV_CMD_SETUP_RESTORE:
        return IsNewerWT(call.device.type) ? DriverAnswer(SendWTSetup(call)) : NotHandled;
    case DEV_CMD_SETUP_ITEMS:
        return IsNewerWT(call.device.type) ? DriverAnswer(ReadWTSetupItems(call)) : NotHandled;
    case DEV_CMD_SCRIPT_SEND_STRING:
    case DEV_CMD_SEND_STRING:
        return WTSendCommand(call.index, block.bytes) ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
    case DEV_CMD_SCRIPT_RECEIVE_STRING:
    case DEV_CMD_RECEIVE_STRING: {
        const std::optional<QByteArray> reply = WTReceiveReply(call.index, std::max(block.parameter, 0));
        block.bytes = reply.value_or(QByteArray());
        return reply ? DEV_STATUS_CONTINUE : DEV_STATUS_EXCEPTION;
    }
    default:
        return NotHandled;
    }
}
