#include "drivers/ur_recorder/ur_driver.h"

#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/channel_list.h"
#include "drivers/ur_recorder/ur_alarm_levels.h"
#include "drivers/ur_recorder/ur_poll.h"
#include "drivers/ur_recorder/ur_setup.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/device_messages.h"

namespace {

constexpr int TcpPort = 34260;
constexpr double SelectWaitSeconds = 30;

/// A line of the channel list, as in "  001mV     ,2".
std::optional<DeviceChannelInfo> ParseURChannelLine(const QByteArray& line)
{
    constexpr int LineLength = 14;
    constexpr int ValueMark = 2;
    constexpr int Name = 3;
    constexpr int NameLength = 2;
    constexpr int Unit = 5;
    constexpr int UnitLength = 6;
    constexpr int Decimals = 13;
    if (line.size() != LineLength)
        return std::nullopt;
    DeviceChannelInfo channel;
    channel.name = FromCodePage(line.mid(Name, NameLength));
    channel.kind = line[ValueMark] == 'A' ? RecorderValue32 : 0;
    channel.used = line.front() != 'S';
    channel.unit = channel.used ? RecorderUnitOf(line.sliced(Unit, UnitLength)) : "Skip";
    channel.decimals = channel.used && IsAsciiDigit(line[Decimals]) ? line[Decimals] - '0' : 0;
    channel.factor = static_cast<float>(PowerOfTenInt(channel.decimals));
    return channel;
}

} // namespace

QString UR10000LastChannelName(const DeviceInterfaceData& device)
{
    return device.channelNames.isEmpty() ? "01" : device.channelNames.last();
}

DeviceStatus ListURChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& table)
{
    const RecorderReply list = AskRecorder(call.index, FormatBytes("FE 1,01,%s", UR10000LastChannelName(call.device)));
    if (!list.IsList())
        return DEV_STATUS_ERROR;
    if (list.lines.size() > URDriver::SettingsOf(call.own).ChannelCount()) {
        if (!call.block.quiet)
            ShowDeviceNotConfiguredMessage(call.index);
        return DEV_STATUS_EXCEPTION;
    }
    for (const QByteArray& line : list.lines) {
        const std::optional<DeviceChannelInfo> channel = ParseURChannelLine(line);
        if (!channel)
            return DEV_STATUS_ERROR;
        table.push_back(*channel);
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer URDriver::SetDefaults(const DriverCall& call)
{
    DriverWithSettings::SetDefaults(call);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 1;
    device.address = TcpPort;
    device.secAddress = 0;
    device.protocol = LinkProtocol::Direct;
    PresetDeviceNetworkAddress(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer URDriver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = SettingsOf(call.own).ChannelNames();
    if (!call.device.inUse)
        call.ChangeSettings().channels = static_cast<int>(call.device.channelNames.size());
    return DEV_STATUS_CONTINUE;
}

DriverAnswer URDriver::Login(const DriverCall& call)
{
    const UR10000Settings& settings = SettingsOf(call.own);
    // The settings dialog hides both.
    return LogInToRecorder(
        call, {.user = settings.userName, .password = settings.password, .userSecrecy = TextSecrecy::Secret});
}

DriverAnswer URDriver::TestDevice(const DriverCall& call)
{
    RecorderUserLevel level = RecorderUserLevel::Unknown;
    const DeviceStatus status = TestRecorder(call, &level);
    if (status == DEV_STATUS_CONTINUE)
        SettingsOf(call.own).administrator = level == RecorderUserLevel::Administrator;
    return status;
}

DriverAnswer URDriver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    std::vector<DeviceChannelInfo> table;
    if (const DeviceStatus status = ListURChannels(call, table); status != DEV_STATUS_CONTINUE)
        return status;
    AskRecorder(call.index, "DS0");
    call.own.channelInfo = std::move(table);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer URDriver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    const int channels = SettingsOf(call.own).ChannelCount();
    if (OpenWithScanRecords(call, {URPoll::MostScans, true, channels}) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    if (SelectDevice(call.index, SelectWaitSeconds) != OpenResult::Ok) {
        CloseAndFreeScanRecords(call);
        return DEV_STATUS_ERROR;
    }
    SetClockAtStart(call, UR10000SetClock);
    auto poll = std::make_unique<URPoll>();
    poll->UR10000InitScanRate(call);
    DeselectDevice(call.index);
    call.own.driverRuntime = std::move(poll);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer URDriver::GetData(const DriverCall& call)
{
    auto* const poll = dynamic_cast<URPoll*>(call.device.driverRuntime.get());
    return poll ? poll->Step(call) : DEV_STATUS_ERROR;
}

DriverAnswer URDriver::EndMeasurement(const DriverCall& call)
{
    return CloseAndFreeScanRecords(call);
}

DriverAnswer URDriver::OtherCommand(const DriverCall& call)
{
    switch (call.block.code) {
    case DEV_CMD_SETUP_EXPORT:
        return ExportRecorderSetup(call, UR10000LastChannelName(call.device), URSetupExtension);
    case DEV_CMD_SETUP_RESTORE:
        return URRestoreSetup(call);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return URAlarmLevels().SendAlarmLevels(call);
    case DEV_CMD_SET_CLOCK:
        return SetClockWhenDue(call, UR10000SetClock);
    default:
        return NotHandled;
    }
}
