#include "engine/project/runtime/device_preparation.h"

#include "common/busy.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/prompt_pictures.h"
#include "common/strings/number_lists.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/texts.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/scan_history.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/writing/save_data.h"
#include "engine/project/runtime/live_history.h"
#include "engine/project/runtime/runtime_support.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/history_buffers.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"

#include <QHash>

#include <algorithm>
#include <deque>
#include <map>

namespace {

constexpr int LeastQueryRetries = 3;
constexpr int DevicesPerQueryRetry = 5;

/// Finds inputs in the devices' channel tables without looking through them.
class InputIndex {
public:
    /// The first entry of that name, or -1.
    int Find(int device, const QString& name)
    {
        if (!IsConfiguredDevice(device))
            return -1;
        const std::vector<DeviceChannelInfo>& inputs = GetDevice(device).channelInfo;
        const auto [place, added] = m_tables.try_emplace(device);
        auto& [isSorted, inputOfName, next] = place->second;
        if (added) {
            isSorted =
                std::ranges::adjacent_find(inputs, std::not_fn(ComesBefore), &DeviceChannelInfo::name) == inputs.end();
            for (int input = isSorted ? -1 : static_cast<int>(inputs.size()) - 1; input >= 0; --input)
                inputOfName.insert(inputs[input].name, input);
        }
        // Mostly, the channels stand in the order of the inputs.
        const bool unique = isSorted || inputOfName.size() == std::ssize(inputs);
        const bool isNext = unique && next < std::ssize(inputs) && inputs[next].name == name;
        const int found = isNext ? next : isSorted ? FindSorted(inputs, name) : inputOfName.value(name, -1);
        next = found + 1;
        return found;
    }

private:
    /// "2" comes before "10".
    static bool ComesBefore(const QString& a, const QString& b)
    {
        return a.size() != b.size() ? a.size() < b.size() : a < b;
    }

    static int FindSorted(const std::vector<DeviceChannelInfo>& inputs, const QString& name)
    {
        const auto place = std::ranges::lower_bound(inputs, name, ComesBefore, &DeviceChannelInfo::name);
        return place != inputs.end() && place->name == name ? static_cast<int>(place - inputs.begin()) : -1;
    }

    struct Table {
        bool isSorted = false; ///< by `ComesBefore`, so that it needs no hash
        QHash<QString, int> inputOfName;
        int next = 0; ///< the one after that which was found last
    };

    std::map<int, Table> m_tables;
};

std::vector<int> ChosenDevices(const CProject& project, int device)
{
    if (device != AllDevices)
        return {device};
    std::vector<int> devices = ScanDeviceIndexes(project);
    // Its images are made of those of its cameras, which may tell their size only when they are prepared.
    std::ranges::stable_partition(devices, [](int index) { return GetDevice(index).type != DeviceType::DV2D; });
    return devices;
}

bool IsUnattended()
{
    return Connected<MeasurementControl>().IsStartingUnattended();
}

void RememberIdentification(CProject& project, int index)
{
    const auto entry = std::ranges::find(project.scanDevices, index, &ScanDeviceEntry::deviceIndex);
    if (entry == project.scanDevices.end())
        return;
    entry->identification = GetDevice(index).deviceInfoText;
    entry->serialNumber = GetDevice(index).serial;
}

/// A device that does not answer is asked again after the others; all share one budget of retries.
bool QueryDevices(CProject& project, int device, bool includeSuspended, bool silent, MessageWindow& window)
{
    int retries = std::max(LeastQueryRetries, static_cast<int>(project.scanDevices.size()) / DevicesPerQueryRetry);
    const std::vector<int> devices = ChosenDevices(project, device);
    for (std::deque<int> waiting(devices.begin(), devices.end()); !waiting.empty(); waiting.pop_front()) {
        const int index = waiting.front();
        if (IsMasterControlOn() && PumpOneMessage().pausePressed)
            return false;
        // One that is being measured may have failed.
        if (!GetDevice(index).inUse)
            GetDevice(index).lastStatus = DEV_STATUS_CONTINUE;
        if ((includeSuspended || !IsDeviceSuspended(index)) && !GetDevice(index).inUse) {
            const DeviceInfoResult result =
                Connected<MeasurementControl>().ReadDeviceInfo(index, silent || retries > 0, &window);
            if (!result.ok) {
                if (--retries < 0 || result.abort) {
                    NoteStartError(result.error);
                    return false;
                }
                waiting.push_back(index);
                continue;
            }
        }
        RememberIdentification(project, index);
    }
    return true;
}

void ReportUnsupportedChannel(const Channel& channel, bool silent)
{
    const QString message = Format(text::ChannelNotSupported, channel.number);
    if (!silent && !IsUnattended())
        ShowMessage(text::ZelkMessage, message);
    NoteStartError(message);
    WriteTrace({}, "Channel not supported by device");
}

bool FindAllInputs(CProject& project, int device, bool includeSuspended, bool silent)
{
    InputIndex inputs;
    for (Channel& channel : project.channels) {
        const int index = channel.run.deviceIndex;
        const bool exempt =
            channel.IsMath() || (!includeSuspended && IsConfiguredDevice(index) && IsDeviceSuspended(index));
        if (!exempt && device != AllDevices && index != device)
            continue;
        if (!exempt && inputs.Find(index, channel.settings.inputName) < 0) {
            ReportUnsupportedChannel(channel, silent);
            return false;
        }
        ApplySerialColumns(channel, project);
    }
    return true;
}

void MarkScanConnectDevices()
{
    const auto startup = Startup();
    for (const QString& name : startup->scanConnectDevices) {
        if (const int index = FindDeviceByName(name); IsConfiguredDevice(index))
            GetDevice(index).scanConnect = true;
    }
}

void ForgetPollErrors(DeviceInterfaceData& device)
{
    device.errorStart = 0;
    device.consecutiveErrors = 0;
    device.reported = false;
    device.nextOutputReport = 0;
}

bool PrepareDevice(CProject& project, int index, MessageWindow& window)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (!IsServiceMode()) {
        window.SetText(Format("%s: %s", device.name, text::PreparingDevice));
        PumpOneMessage();
    }

    DeviceCommandBlock block(DEV_CMD_PREPARE_MEASUREMENT, index);
    block.setClock = Settings()->devices.autoSetTime;
    block.value = (project.run.kind.Load() & Flags{RunKind::Reference, RunKind::Test}).Raw();
    auto& measurement = Connected<DeviceMeasurementHooks>();
    measurement.SuspendOnline(index);
    ProcessDeviceCommand(&project, block);
    measurement.ResumeDevice(index);

    if (block.status == DEV_STATUS_CONTINUE) {
        device.openState = OpenState::Open;
        return true;
    }
    const QString message = Format("%s: %s", text::DeviceNotReady, device.name);
    if (!IsUnattended() && !IsServiceMode())
        ServiceMessageText(message);
    NoteStartError(message);
    return false;
}

bool TakeIntoUse(CProject& project, int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    device.inUse = true;
    DeviceCommandBlock block(DEV_CMD_GAP_PREPARE, index);
    ProcessDeviceCommand(&project, block);
    device.openState = OpenState::Open;
    if (device.scanConnect) {
        device.heldOpenState = OpenState::Closed;
        CloseDevice(index, {.force = true});
    }
    return block.status == DEV_STATUS_CONTINUE;
}

/// Instruments report it in place of the unit. What was recorded while the input was on keeps its own.
bool IsSwitchedOff(const DeviceChannelInfo& input)
{
    return input.unit.compare("SKIP", Qt::CaseInsensitive) == 0;
}

/// False when the device lacks the input.
bool TakeDeviceData(Channel& channel, InputIndex& inputs)
{
    const DeviceInterfaceData& device = GetDevice(channel.run.deviceIndex);
    channel.settings.deviceSerial = device.serial;
    channel.run.deviceInput = inputs.Find(channel.run.deviceIndex, channel.settings.inputName);
    if (channel.run.deviceInput < 0)
        return false;

    const DeviceChannelInfo& input = device.channelInfo[channel.run.deviceInput];
    channel.settings.divisor = 1;
    if (IsSwitchedOff(input))
        return true;
    if (channel.settings.options.Has(ChannelOption::UnitFromDevice) && channel.settings.unit != input.unit)
        channel.settings.unit = input.unit.left(MaxUnitLength);
    if (channel.settings.automaticDecimals)
        channel.settings.decimals = input.decimals;
    return true;
}

/// The units before and after, and the numbers of the channels.
using UnitChanges = std::map<std::pair<QString, QString>, std::vector<int>>;

/// The project has one unit for each channel, so the values that it has recorded are shown under the new one.
void ReportUnitChanges(const CProject& project, const UnitChanges& changes)
{
    for (const auto& [units, channels] : changes)
        AddDeviceMessage(MessageKind::SystemInformation,
                         Format("%s: channels %s are in \"%s\" from now on, their earlier values in \"%s\"",
                                GetFileBaseName(project.files.path), JoinIntRanges(channels), units.second,
                                units.first));
}

bool TakeDeviceData(CProject& project, int device)
{
    const auto isConcerned = [device](const Channel& channel) {
        const int index = channel.run.deviceIndex;
        if (channel.IsMath() || !IsConfiguredDevice(index))
            return false;
        return device == AllDevices ? !IsDeviceSuspended(index) : index == device;
    };
    const auto isUnprepared = [&](const Channel& channel) {
        return isConcerned(channel) && !GetDevice(channel.run.deviceIndex).inUse;
    };
    if (std::ranges::any_of(project.channels, isUnprepared))
        return false;

    UnitChanges unitChanges;
    bool changed = false;
    {
        const ConfigurationLock lock(project);
        InputIndex inputs;
        for (Channel& channel : project.channels) {
            if (!isConcerned(channel))
                continue;
            const QString unit = channel.settings.unit;
            changed |= TakeDeviceData(channel, inputs);
            if (channel.settings.unit != unit)
                unitChanges[{unit, channel.settings.unit}].push_back(channel.number);
        }
    }
    if (!unitChanges.empty() && HasAnyData(project))
        ReportUnitChanges(project, unitChanges);
    return changed;
}

} // namespace

bool CheckDeviceSettings(CProject& project)
{
    // Images may be left without their data, and the new ones would follow them.
    const bool isEmpty = !project.HasRecordedData() && ListIRImageFiles(project.files.dataFile).isEmpty();
    if (project.run.kind.Has(RunKind::Reference) || isEmpty)
        return true;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (entry.use == ScanDeviceUse::None || entry.identification.isEmpty() ||
            !IsConfiguredDevice(entry.deviceIndex))
            continue;
        DeviceCommandBlock block(DEV_CMD_IR_CHECK_SETTINGS, entry.deviceIndex);
        block.text = entry.identification;
        ProcessDeviceCommand(&project, block);
        if (block.status == DEV_STATUS_EXCEPTION) {
            ServiceMessageText(Format("%s:\n%s", GetDevice(entry.deviceIndex).name, text::DeviceSettingsIncompatible));
            return false;
        }
    }
    return true;
}

bool CheckDeviceChannels(CProject& project, int device, bool includeSuspended, StartOptions options)
{
    const WaitCursor cursor;
    MessageWindow window(text::ZelkServiceMessage, text::TransmittingDeviceInformation, 0, DevicePromptPicture);
    const bool silent = options.Has(StartOption::Silent);
    return QueryDevices(project, device, includeSuspended, silent, window) &&
           FindAllInputs(project, device, includeSuspended, silent);
}

bool PrepareDevices(CProject& project, int device, bool force)
{
    MarkScanConnectDevices();
    Connected<MeasurementControl>().ComputeDeviceSampleRate(project);
    MessageWindow window(text::ZelkServiceMessage, text::PreparingDevice, 0, DevicePromptPicture);
    const auto isWanted = [&](int index) { return !IsDeviceSuspended(index) || (force && index == device); };

    std::vector<int> newDevices;
    for (const int index : ChosenDevices(project, device)) {
        DeviceInterfaceData& record = GetDevice(index);
        if (record.openState == OpenState::Closed)
            ForgetPollErrors(record);
        if (isWanted(index) && record.inUse)
            continue;
        if (isWanted(index) && !PrepareDevice(project, index, window))
            return false;
        RememberIdentification(project, index);
        newDevices.push_back(index);
    }

    for (const int index : newDevices) {
        const bool ready = !isWanted(index) || TakeIntoUse(project, index);
        if (GetDevice(index).openState == OpenState::Closed)
            GetDevice(index).openState = OpenState::Acquired;
        if (!ready)
            return false;
    }
    return true;
}

bool DeviceChannelCheck(CProject& project, int device, bool save)
{
    if (!TakeDeviceData(project, device))
        return false;
    if (save)
        SaveConfiguration(project, true);
    NotifyChannelTexts(project);
    return true;
}

void NotifyChannelTexts(const CProject& project, bool withTexts)
{
    if (!HasConnectedClients(project))
        return;
    QByteArray notice = FormatBytes("\x01UPDATE:%d,%d,0,0,0,0,0,0\n", withTexts, project.channels.Count());
    if (withTexts) {
        // Not `Format`, which takes too long for thousands of channels.
        QString texts;
        for (const Channel& channel : project.channels) {
            const ChannelSettings& settings = channel.settings;
            for (const QString& text : {settings.unit, settings.tag, settings.comment})
                texts += text + u'\n';
            texts += QString::number(settings.decimals) + u'\n';
        }
        notice += ToStoredText(texts);
    }
    Connected<RemoteServer>().ZServNotifyProjectClients(project, ZCLIENT_MSG_CHANNEL_TEXTS, {.text = notice});
}

void ApplySerialColumns(Channel& channel, const CProject& project)
{
    for (int column = 0; column < UserColumnCount; ++column) {
        if (project.settings.userColumns[column].type == UserColumnType::SerialNumber)
            channel.settings.userColumns[column].text = channel.settings.deviceSerial;
    }
}

bool OnChannelConfigChanged(CProject& project)
{
    const ProjectLock lock(project);
    project.run.jobs.Set(ProjectJob::DataChanged);
    if (!project.IsMeasuring()) {
        InitScanHistory(project);
        return false;
    }
    SaveData(project, {.flush = true});
    const bool hasDeviceData = DeviceChannelCheck(project);
    ForgetComputedHistory(project);
    return hasDeviceData;
}

void SaveConfigurationAndNotify(CProject& project, int excludedClient)
{
    auto& server = Connected<RemoteServer>();
    server.ZServNotifyConfigChanged(project, excludedClient);
    SaveConfiguration(project, true);
    server.ZServNotifyProjectClosed(project, excludedClient);
}
