// The test of a project's devices before its start.

#include "engine/acquisition/engine/project_control.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/engine/engine_views.h"
#include "engine/acquisition/engine/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"

#include <optional>

namespace {

/// The number by which a remote caller finds these lines among the collected messages.
constexpr int SilentDeviceLine = 2;

bool IsUntested(int index)
{
    if (index < 0)
        return false;
    const DeviceInterfaceData& device = GetDevice(index);
    return device.engineRunMark == PollState::Unused && !device.inUse && device.suspendAtStart == SuspendMode::Running;
}

/// Nothing when the user has broken the test off.
std::optional<std::vector<int>> FindSilentDevices(std::span<const int> indexes, bool logFailures)
{
    const WaitCursor cursor;
    MessageWindow progress(text::ZelkServiceMessage, text::TestingDeviceConnection);
    std::vector<int> silent;
    QString reasons;
    for (const int index : indexes) {
        if (!IsUntested(index))
            continue;
        const DeviceInterfaceData& device = GetDevice(index);
        progress.SetText(Format("%s\n%s", text::TestingDeviceConnection, device.name));
        if (IsControlKeyDown() && IsShiftKeyDown() && IsAltKeyDown())
            return std::nullopt;
        if (device.testFree || CheckDeviceCommunication(index))
            continue;
        WriteTrace(device.name, "TestDevice failed");
        reasons += Format("%s: %s\n", device.name, text::DeviceNotReady);
        if (logFailures)
            AddDeviceMessage(MessageKind::DeviceNotReady, {}, index);
        silent.push_back(index);
    }
    if (!silent.empty())
        SetLastDeviceError(reasons);
    return silent;
}

StartResult ListForRemoteCaller(std::span<const int> silent)
{
    for (const int index : silent) {
        const DeviceInterfaceData& device = GetDevice(index);
        AddMessageLogEntry(Format("%d\t%s", device.suspendSupported ? 1 : 0, device.name), SilentDeviceLine);
    }
    return Settings()->devices.allowSuspensionAtStart ? StartResult::SilentDevicesSuspendable
                                                      : StartResult::SilentDevices;
}

bool AskForConsent(std::span<const int> silent)
{
    QStringList lines;
    for (const int index : silent)
        lines << DeviceListLine(index);
    const bool allowed = Settings()->devices.allowSuspensionAtStart;
    return Connected<EngineViews>().AskToSuspendDevices(lines, allowed) && allowed;
}

/// All or none: a start that fails leaves no device suspended.
StartResult SuspendSilentDevices(std::span<const int> silent, bool unattended, StartOptions options, bool consent)
{
    for (const int index : silent) {
        const DeviceInterfaceData& device = GetDevice(index);
        if (device.suspendSupported || options.Has(StartOption::NeverSuspend))
            continue;
        if (!unattended)
            ServiceMessageFormat(text::SuspendNotSupported, device.name);
        return StartResult::Refused;
    }
    if ((!consent && options.Has(StartOption::SuspendOnlyWithConsent)) ||
        (unattended && !Settings()->start.suspendSilentDevices))
        return StartResult::Refused;

    for (const int index : silent) {
        if (SuspendDevice(index, SuspendMode::Suspended, {.save = true, .log = true}))
            GetDevice(index).autoSuspended = !consent || options.Has(StartOption::MarkSuspended);
    }
    return StartResult::Started;
}

} // namespace

StartResult TestProjectDevices(CProject& project, bool unattended, StartOptions options,
                               std::span<const int> deviceIndexes)
{
    WriteTrace("ZEL_AP1");
    std::vector<int> indexes(deviceIndexes.begin(), deviceIndexes.end());
    if (indexes.empty()) {
        for (const ScanDeviceEntry& entry : project.scanDevices)
            indexes.push_back(entry.deviceIndex);
    }

    const auto silent = FindSilentDevices(indexes, unattended && !options.Has(StartOption::Silent));
    if (!silent)
        return StartResult::Cancelled;
    if (silent->empty())
        return StartResult::Started;
    if (options.Has(StartOption::RemoteRequest))
        return ListForRemoteCaller(*silent);

    // While there are retries left, a question would only keep the other projects waiting.
    const bool isQuiet = unattended || options.Has(StartOption::SuspendOnlyWithConsent);
    const bool asksUser = !isQuiet && !options.Has(StartOption::NeverSuspend) && !IsServiceMode();
    if (asksUser && !AskForConsent(*silent))
        return StartResult::Cancelled;
    return SuspendSilentDevices(*silent, isQuiet, options, asksUser);
}
