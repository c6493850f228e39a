#include "engine/acquisition/engine/device_control.h"

#include "common/busy.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/measurement_rest.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/engine/texts.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/messages/message_log.h"
#include "engine/acquisition/messages/texts.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/texts.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/runtime/triggers.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/program/settings.h"

#include <numeric>
#include <optional>

namespace {

constexpr double ReleaseWaitSeconds = 5;
constexpr double UnscannedSampleInterval = SecondsPerHour;

std::vector<int> DeviceRange(int index)
{
    std::vector<int> range(index < 0 ? DeviceCount() : 1);
    std::iota(range.begin(), range.end(), std::max(index, 0));
    return range;
}

void ReturnToLocalOperation(int index)
{
    DeviceInterfaceData& device = GetDevice(index);
    TheEngine().WaitForMeasurement([&device] { return !device.pollStart || IsWaitingForFile(device); },
                                   ReleaseWaitSeconds);
    {
        const MeasurementPause pause;
        device.inUse = false;
        device.deviceInfoRead = false;
        device.pollStart = false;
        device.engineRunMark = PollState::Unused;
        device.releaseRequest = false;
    }
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

bool WaitsForAutoRun(const DeviceInterfaceData& device)
{
    return device.active && !device.inUse && device.autoRun.runsWithoutProject &&
           device.suspendAtStart == SuspendMode::Running;
}

void PrepareAutoRunDevice(int index, MessageWindow& progress)
{
    if (!ReadDeviceInfo(index, true, &progress).ok)
        return;
    DeviceInterfaceData& device = GetDevice(index);
    progress.SetText(Format("%s: %s", device.name, text::PreparingDevice));
    if (SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index) == DEV_STATUS_CONTINUE) {
        device.inUse = true;
        return;
    }
    ReportDeviceError(index);
    if (IsUserInterfaceThread())
        Connected<MessageLogWindow>().Show();
}

const Text& InfoFailureText(DeviceStatus status)
{
    if (status == DEV_STATUS_EXCEPTION)
        return text::MessageDeviceConfigurationReadError;
    return status == DEV_STATUS_CONFIG_DIFFERS ? text::DeviceConfigurationDiffers : text::DeviceNotReady;
}

DeviceInfoResult ReportInfoFailure(const DeviceCommandBlock& block, bool silent)
{
    const DeviceInterfaceData& device = GetDevice(block.deviceIndex);
    WriteTrace(device.name, "GetDeviceInfo failed");
    if (TheDAManager().IsResuming()) {
        const bool threw = block.status == DEV_STATUS_EXCEPTION;
        if (!silent)
            AddDeviceMessage(threw ? MessageKind::DeviceConfigurationReadError : MessageKind::DeviceNotReady,
                             block.text, block.deviceIndex);
        return {};
    }

    const bool differs = block.status == DEV_STATUS_CONFIG_DIFFERS;
    const bool isHopeless =
        differs || block.status == DEV_STATUS_CONFIG_PROBLEM || block.status == DEV_STATUS_CANCELLED;
    DeviceInfoResult result{.abort = isHopeless, .error = LastDeviceError()};
    if (IsServiceMode() && !result.error.isEmpty())
        return result;
    result.error = Format("%s: %s\n%s", device.name, InfoFailureText(block.status), block.text);
    if (!silent || differs)
        ServiceMessageText(result.error);
    return result;
}

void ShortenSampleIntervals(std::vector<double>& intervals, const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    const double interval = HasStartTrigger(project) ? settings.pretriggerInterval : settings.interval.seconds;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (IsPolled(entry) && entry.deviceIndex < std::ssize(intervals))
            intervals[entry.deviceIndex] = std::min(intervals[entry.deviceIndex], interval);
    }
}

void LogDeviceState(int index, MessageKind kind, const QString& detail, TimeValue time)
{
    AddDeviceMessage(kind, detail, index, time);
    WriteTrace(FormatMessage({.time = time, .kind = kind}).kind, GetDevice(index).name);
    PostCommand({.code = MF_CMD_UPDATE_DEVICE_VIEW, .value = index});
}

} // namespace

bool IsScannedByRunningProject(int index, const CProject* except)
{
    return std::ranges::any_of(*TheEngine().RunningProjects(), [=](const auto& project) {
        return project.get() != except && GetScanDeviceSlot(*project, index) >= 0;
    });
}

void InitAutoRunDevices(int index)
{
    std::optional<MessageWindow> progress;
    for (const int candidate : DeviceRange(index)) {
        if (!WaitsForAutoRun(GetDevice(candidate)))
            continue;
        if (!progress)
            progress.emplace(text::InitializeAutoRunDevices, text::TransmittingDeviceInformation);
        PrepareAutoRunDevice(candidate, *progress);
    }
}

void ReleaseDevices(int index)
{
    std::vector<int> released;
    for (const int candidate : DeviceRange(index)) {
        DeviceInterfaceData& device = GetDevice(candidate);
        const bool unwanted = index >= 0 && !IsScannedByRunningProject(candidate);
        if (device.inUse && (device.autoRun.runsWithoutProject || unwanted)) {
            device.releaseRequest = true;
            released.push_back(candidate);
        }
    }
    std::ranges::for_each(released, ReturnToLocalOperation);
}

DeviceInfoResult ReadDeviceInfo(int index, bool silent, MessageWindow* progress)
{
    if (index == MathDeviceIndex || index == MathSaveDeviceIndex)
        return {.ok = true};
    DeviceInterfaceData& device = GetDevice(index);
    if (progress)
        progress->SetText(Format("%s: %s", device.name, text::TransmittingDeviceInformation));

    ClearLastDeviceError();
    // Set since a setup was sent in an earlier measurement. The instrument may have been changed again.
    device.deviceInfoRead = false;
    DeviceCommandBlock block(DEV_CMD_GET_DEVICE_INFO, index);
    block.quiet = silent;
    ProcessDeviceCommand(nullptr, block);
    if (block.status != DEV_STATUS_CONTINUE)
        return ReportInfoFailure(block, silent);
    TheEngine().recoveryDue[index] = false;
    TheEngine().channelsUnknown[index] = false;
    device.deviceInfoText = block.text;
    return {.ok = true};
}

void RestoreDeviceOutputs(int index)
{
    TheEngine().recoveryDue[index] = true;
    WakeMeasurement();
}

void ComputeDeviceSampleRate(const CProject* starting)
{
    Guarded("ZEL::ComputeDeviceSampleRate", [starting] {
        std::vector<double> intervals(DeviceCount(), UnscannedSampleInterval);
        if (starting)
            ShortenSampleIntervals(intervals, *starting);
        const auto projects = TheEngine().RunningProjects();
        for (const auto& project : *projects)
            ShortenSampleIntervals(intervals, *project);
        for (int index = 0; index < std::ssize(intervals); ++index)
            GetDevice(index).sampleInterval = intervals[index];
    });
}

void ReportDeviceError(int index, const QString& detail, MessageKind kind)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (device.errorStart == 0)
        device.errorStart = GetLocalTimeSeconds();
    if (++device.consecutiveErrors >= Settings()->devices.ErrorsBeforeMessage() && !device.reported.exchange(true))
        LogDeviceState(index, kind, detail, device.errorStart);
}

void ReportDeviceOk(int index, const QString& detail)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (!device.reported.exchange(false))
        return;
    device.errorStart = 0;
    LogDeviceState(index, MessageKind::DeviceOk, detail, GetLocalTimeSeconds());
}
