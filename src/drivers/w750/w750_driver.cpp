#include "drivers/w750/w750_driver.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "drivers/kit/device_channels.h"
#include "drivers/kit/io_points.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/opened_device.h"
#include "drivers/kit/recorder/recorder_exchange.h"
#include "drivers/w750/plc_editors.h"
#include "drivers/w750/qorn/qorn_commands.h"
#include "drivers/w750/setup/setup_transfer.h"
#include "drivers/w750/w750_alarms.h"
#include "drivers/w750/w750_detection.h"
#include "drivers/w750/w750_download.h"
#include "drivers/w750/w750_layout.h"
#include "drivers/w750/w750_markers.h"
#include "drivers/w750/w750_outputs.h"
#include "drivers/w750/w750_session.h"
#include "drivers/w750/w750_transport.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"

namespace {

constexpr int DefaultPort = 502;
constexpr int DefaultUnit = 1;
constexpr double SettleSeconds = 0.2;

constexpr int GapRepeats = 50;
constexpr double GapDelay = 30;

constexpr int ResetCounterCommand = 5;
constexpr int MarkerLimit = 0x8000;

/// Outputs can be written without a measurement, so the first use makes one.
W750Session& SessionOf(const DriverCall& call)
{
    if (!dynamic_cast<W750Session*>(call.device.driverRuntime.get()))
        call.own.driverRuntime = std::make_unique<W750Session>(call.index, W750Driver::SettingsOf(call.own));
    return static_cast<W750Session&>(*call.device.driverRuntime);
}

/// Finds out whether the controller runs the QORN program. False when it cannot be opened, or does not tell.
bool DetectQorn(int index, W750DeviceInfo& settings)
{
    const OpenedDevice opened(index);
    if (!opened)
        return false;
    const QornDetection detection = DetectQornController(index, settings);
    settings.isQorn = detection.found;
    return detection.IsCertain();
}

void StartBackup(const DriverCall& call, W750DeviceInfo& settings)
{
    const int result = SendQornBackupCommand(call.index, settings, QornBackupAction::Start);
    if (result != QornAnswer::Done)
        WriteLogLine(Format("%s: The controller has not started its backup (%d)", call.device.name, result));
}

/// With the QORN program, outputs go to other registers. Outside a measurement this finds out whether it runs, and is
/// false when that stays unknown.
bool DetectBeforeOutputs(const DriverCall& call)
{
    W750DeviceInfo& settings = W750Driver::SettingsOf(call.own);
    const bool isKnown = call.device.inUse || call.device.busyMark || settings.variant != W750Map::Unknown;
    return isKnown || DetectQorn(call.index, settings);
}

/// Whether the device has the modules that are configured. For devices on the network.
DeviceStatus CompareWithDevice(const DriverCall& call, W750DeviceInfo& settings)
{
    if (settings.markersOnly && !call.device.serial.isEmpty())
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    W750DeviceInfo found = settings;
    if (!ReadModuleList(call.index, found).succeeded)
        return DEV_STATUS_ERROR;
    if (!found.macAddress.isEmpty())
        call.ChangeSettings().serial = found.macAddress;
    settings.qornVersion = found.qornVersion;
    return IsEquippedAsConfigured(settings, found) ? DEV_STATUS_CONTINUE : DEV_STATUS_CONFIG_DIFFERS;
}

// Commands of scripts

/// The command's text is like "3,1.5;4,2.5": numbers of markers and their values.
DriverAnswer SetMarkers(const DriverCall& call)
{
    std::vector<QORNMarker> markers;
    for (const QByteArray& pair : call.block.text.toLatin1().split(';')) {
        QORNMarker marker;
        if (NumberScanner(pair).ReadList(',', marker.number, marker.value) == 2 && marker.number >= 0 &&
            marker.number < MarkerLimit)
            markers.push_back(marker);
    }
    if (markers.empty())
        return DEV_STATUS_CONTINUE;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    W750DeviceInfo& settings = W750Driver::SettingsOf(call.own);
    W750DetectRegisterMap(call.index, settings);
    return WriteOutputMarkers(call.index, settings, markers) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

/// "2,0,10,0,100,1;bar": the number of the scaling, its four values, the decimals and the unit.
void SetScaling(const DriverCall& call, W750DeviceInfo& settings, const QString& line)
{
    constexpr int LeastFields = 5;
    int number = 0;
    DeviceScalingInfo given;
    given.decimals = -1;
    const int fields =
        NumberScanner(line.toLatin1()).ReadList(',', number, given.x1, given.y1, given.x2, given.y2, given.decimals);
    if (fields < LeastFields || number < 1 || number > std::ssize(settings.userScalings))
        return;
    DeviceScalingInfo& scaling = settings.userScalings[number - 1];
    scaling.x1 = given.x1;
    scaling.y1 = given.y1;
    scaling.x2 = given.x2;
    scaling.y2 = given.y2;
    if (given.decimals >= 0 && given.decimals <= DeviceScalingInfo::MaxDecimals)
        scaling.decimals = given.decimals;
    const qsizetype unit = line.indexOf(';');
    if (unit >= 0)
        scaling.unit = line.mid(unit + 1).trimmed();
    if (scaling.driverValue < 0 || scaling.driverValue >= std::ssize(call.device.channelInfo))
        return;
    DeviceChannelInfo& channel = call.own.channelInfo[scaling.driverValue];
    ApplyW750Scaling(scaling, channel);
    // Null unless it is measured; a copy, since the measurement may end meanwhile.
    if (const std::shared_ptr<W750LiveScalings> live = settings.liveScalings)
        live->Set(scaling.driverValue, W750Scaling::Of(scaling));
}

DriverAnswer SetScalings(const DriverCall& call)
{
    constexpr int RefreshFlag = 1;
    for (const QString& line : call.block.text.split('\n'))
        SetScaling(call, W750Driver::SettingsOf(call.own), line);
    SaveCfgFile();
    if ((call.block.parameter & RefreshFlag) != 0)
        QueryDeviceInfo(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer RunUserCommand(const DriverCall& call)
{
    if (call.block.parameter != ResetCounterCommand)
        return DEV_STATUS_EXCEPTION;
    const OpenedDevice opened(call.index);
    if (!opened)
        return opened.FailureStatus();
    const bool reset = W750ResetCounter(call.index, W750Driver::SettingsOf(call.own), call.block.text.toInt());
    return reset ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

} // namespace

W750Driver::W750Driver() : OutputDriver("W750", {DeviceType::W750})
{
    EnableGapDownloads({.threadName = "W750AcquisitionThread",
                        .fetch = FetchW750Gap,
                        .repeats = GapRepeats,
                        .delayAfterEnd = GapDelay});
}

// Settings

DriverAnswer W750Driver::TypeCommand(DeviceCommandBlock& block)
{
    if (block.code != DEV_CMD_OPEN_BACKUP_FILE)
        return NotHandled;
    return Connected<PlcEditors>().OpenBackup(block.fileName) ? DEV_STATUS_CONTINUE : DEV_STATUS_ERROR;
}

DriverAnswer W750Driver::SetDefaults(const DriverCall& call)
{
    PresetDeviceNetworkAddress(call.index);
    DeviceSettings& device = call.ChangeSettings();
    device.channels = 0;
    device.secAddress = DefaultUnit;
    device.address = DefaultPort;
    return DriverWithSettings::SetDefaults(call);
}

DriverAnswer W750Driver::ReadLocalConfig(const DriverCall& call)
{
    const DriverAnswer answer = DriverWithSettings::ReadLocalConfig(call);
    if (!call.device.inUse)
        BuildModuleLayout(SettingsOf(call.own));
    return answer;
}

DriverAnswer W750Driver::GetChannelNames(const DriverCall& call)
{
    call.own.channelNames = W750ChannelNames(SettingsOf(call.own));
    call.own.remoteEditable = true;
    call.own.settleTime = SettleSeconds;
    if (call.device.interfaceType == InterfaceType::ETHERNET)
        call.ChangeSettings().secAddress = DefaultUnit;
    CountDeviceChannels(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::CopySettings(const DriverCall& call, DeviceInterfaceData& target)
{
    const DriverAnswer answer = DriverWithSettings::CopySettings(call, target);
    BuildModuleLayout(SettingsOf(target));
    return answer;
}

DriverAnswer W750Driver::TestDevice(const DriverCall& call)
{
    return TestOpenedDevice(call, [&call] { return W750ReadInputRegisters(call.index, 0, 1).has_value(); });
}

// A measurement

DriverAnswer W750Driver::GetDeviceInfo(const DriverCall& call)
{
    if (call.device.deviceInfoRead)
        return DEV_STATUS_CONTINUE;
    W750DeviceInfo& settings = SettingsOf(call.own);
    call.own.channelInfo.clear();
    if (call.device.interfaceType == InterfaceType::ETHERNET) {
        if (const DeviceStatus status = CompareWithDevice(call, settings); status != DEV_STATUS_CONTINUE)
            return status;
    }
    W750SetupUnits units;
    if (const DeviceStatus status = ReadW750SetupUnits(call, units); status != DEV_STATUS_CONTINUE)
        return status;
    FillW750ChannelTable(call, settings, units);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::PrepareMeasurement(const DriverCall& call)
{
    if (call.device.openState != OpenState::Closed && !call.device.scanValues.empty())
        return DEV_STATUS_CONTINUE;
    W750DeviceInfo& settings = SettingsOf(call.own);
    if (!DetectQorn(call.index, settings))
        return DEV_STATUS_ERROR;
    if (settings.isQorn && settings.autoBackup)
        StartBackup(call, settings);
    if (OpenWithScanRecords(call) != DEV_STATUS_CONTINUE)
        return DEV_STATUS_ERROR;
    call.own.requestBusy = 0;
    call.own.driverRuntime.reset();
    settings.liveScalings = std::make_shared<W750LiveScalings>(call.device.channelInfo);
    SessionOf(call).Begin(call.index);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::GetData(const DriverCall& call)
{
    return SessionOf(call).GetData(call);
}

DriverAnswer W750Driver::KeepAlive(const DriverCall& call)
{
    SessionOf(call).KeepAlive(call);
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::EndMeasurement(const DriverCall& call)
{
    call.own.requestBusy = 0;
    SettingsOf(call.own).liveScalings.reset();
    return CloseAndFreeScanRecords(call);
}

// Inputs and outputs

DriverAnswer W750Driver::ListDigitalInputs(const DriverCall& call)
{
    const QStringList& names = call.device.channelNames;
    for (int channel = 0; call.device.active && channel < names.size(); ++channel) {
        if (!names[channel].startsWith("DI") && !names[channel].startsWith('M'))
            continue;
        DigitalInputInfo input = MakeDigitalInput(call.index, channel);
        input.name = Format("%s: %s", call.device.name, names[channel]);
        RegisterDigitalInput(std::move(input));
    }
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::ReadDigitalInputs(const DriverCall& call)
{
    return ReadInputsOfChannels(call);
}

DriverAnswer W750Driver::ListDigitalOutputs(const DriverCall& call)
{
    if (call.device.active)
        ListW750DigitalOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::ListAnalogOutputs(const DriverCall& call)
{
    if (call.device.active)
        ListW750AnalogOutputs(call, SettingsOf(call.own));
    return DEV_STATUS_CONTINUE;
}

DriverAnswer W750Driver::SwitchDigitalOutputs(const DriverCall& call)
{
    if (!DetectBeforeOutputs(call))
        return DEV_STATUS_ERROR;
    if (const QString name = UnreachableW750Output(SettingsOf(call.own), call.block.outputs); !name.isEmpty())
        WriteLogLine(Format("%s stays off, since the controller does not run the QORN program", name));
    return QueueDigitalOutputJob(call);
}

DriverAnswer W750Driver::WriteOutputValue(const DriverCall& call)
{
    return DetectBeforeOutputs(call) ? QueueAnalogOutputJob(call) : DEV_STATUS_ERROR;
}

OutputProgress W750Driver::StepOutputs(const DriverCall& call, DeviceOutputInfo& job)
{
    return SessionOf(call).WriteOutputs(call, job);
}

// Requests

DriverAnswer W750Driver::OtherCommand(const DriverCall& call)
{
    W750DeviceInfo& settings = SettingsOf(call.own);
    switch (call.block.code) {
    case DEV_CMD_DOWNLOAD:
        return DownloadFromW750(call, settings);
    case DEV_CMD_SET_DEVICE_PARAMETERS:
        return SendW750AlarmLevels(call, settings);
    case DEV_CMD_SET_MARKER:
        return SetMarkers(call);
    case DEV_CMD_USER_COMMAND:
        return RunUserCommand(call);
    case DEV_CMD_SCALING:
        return SetScalings(call);
    case DEV_CMD_FILL_GAP:
        if (!settings.isQorn)
            return NotHandled;
        Gaps().Queue(call.index, {call.block.rangeStart, call.block.rangeEnd},
                     call.block.parameter == 0 ? GapDelay : 0);
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_RECONNECTED:
        if (auto* const session = dynamic_cast<W750Session*>(call.device.driverRuntime.get()))
            session->NoteReconnection();
        return DEV_STATUS_CONTINUE;
    case DEV_CMD_SETUP_EXPORT:
        return ReceiveW750Setup(call);
    case DEV_CMD_SETUP_RESTORE:
        return SendW750Setup(call);
    case DEV_CMD_QORN_TRANSFER:
        return TransferQornConfiguration(call.index, call.block.fileName);
    default:
        return NotHandled;
    }
}
