// The test of a project's devices before its start.

#include "engine/acquisition/engine/project_control.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/painted_waits.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/engine/device_tests.h"
#include "engine/acquisition/engine/engine_views.h"
#include "engine/acquisition/engine/start_request.h"
#include "engine/acquisition/engine/texts.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_suspension.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/texts.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/start_checks.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/program/settings.h"
#include "platform/stop_signal.h"

#include <algorithm>
#include <functional>
#include <optional>

using namespace std::chrono_literals;

namespace {

/// The number by which a remote caller finds these lines among the collected messages.
constexpr int SilentDeviceLine = 2;

bool IsUntested(int index)
{
    if (index < 0)
        return false;
    const DeviceInterfaceData& device = GetDevice(index);
    return device.engineRunMark == PollState::Unused && !device.inUse && !device.testFree &&
           device.suspendAtStart == SuspendMode::Running;
}

/// False when the start has been broken off: by the user, a stop of the project, or the end of the program.
bool Await(const DeviceTests& tests, const StartRequest& start)
{
    // Most devices answer at once. Another start that begins meanwhile would have to end first.
    if (tests.Wait(500ms))
        return true;
    const PaintedWaits::Interruption interruption;
    BusyWindow progress(text::TestingDeviceConnection, 0, BusyFlag::Modal);
    while (!tests.Wait(20ms)) {
        if (start.IsGivenUp() || platform::IsStopRequested() || Connected<ProjectViews>().IsShuttingDown() ||
            (IsControlKeyDown() && IsShiftKeyDown() && IsAltKeyDown()))
            return false;
        // What has not answered by then is silent.
        if (!progress.Update(0)) {
            tests.BreakOff();
            tests.Wait(1s);
            break;
        }
    }
    return !start.IsGivenUp();
}

std::vector<int> NoteSilentDevices(std::vector<int> indexes, bool logFailures, const std::function<bool(int)>& answers)
{
    QString reasons;
    std::erase_if(indexes, [&](int index) {
        if (answers(index))
            return true;
        const QString& name = GetDevice(index).name;
        WriteTrace(name, "TestDevice failed");
        reasons += Format("%s: %s\n", name, text::DeviceNotReady);
        if (logFailures)
            AddDeviceMessage(MessageKind::DeviceNotReady, {}, index);
        return false;
    });
    if (!indexes.empty())
        SetLastDeviceError(reasons);
    return indexes;
}

/// While a running project gets them, it must stay as it is.
std::vector<int> FindSilentDevices(const std::vector<int>& indexes)
{
    const WaitCursor cursor;
    MessageWindow progress(text::ZelkServiceMessage, text::TestingDeviceConnection);
    return NoteSilentDevices(indexes, false, [&progress](int index) {
        progress.SetText(Format("%s\n%s", text::TestingDeviceConnection, GetDevice(index).name));
        return CheckDeviceCommunication(index);
    });
}

/// Nothing when the start has been broken off.
std::optional<std::vector<int>> FindSilentDevices(const std::vector<int>& indexes, const StartRequest& start,
                                                  bool logFailures, const DeviceTests* tests)
{
    std::optional<DeviceTests> newTests;
    if (!tests || !std::ranges::all_of(indexes, [tests](int index) { return tests->Include(index); })) {
        tests = &newTests.emplace(indexes);
        if (!Await(*tests, start))
            return std::nullopt;
    }
    return NoteSilentDevices(indexes, logFailures, [tests](int index) { return tests->HasAnswered(index); });
}

std::vector<int> UntestedDevices(const CProject& project)
{
    std::vector<int> indexes;
    for (const ScanDeviceEntry& entry : project.scanDevices) {
        if (IsUntested(entry.deviceIndex))
            indexes.push_back(entry.deviceIndex);
    }
    return indexes;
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

StartResult DealWithSilentDevices(std::span<const int> silent, bool unattended, StartOptions options)
{
    if (silent.empty())
        return StartResult::Started;
    if (options.Has(StartOption::RemoteRequest))
        return ListForRemoteCaller(silent);

    // While there are retries left, a question would only keep the other projects waiting.
    const bool isQuiet = unattended || options.Has(StartOption::SuspendOnlyWithConsent);
    const bool asksUser = !isQuiet && !options.Has(StartOption::NeverSuspend) && !IsServiceMode();
    if (asksUser && !AskForConsent(silent))
        return StartResult::Cancelled;
    return SuspendSilentDevices(silent, isQuiet, options, asksUser);
}

} // namespace

DeviceTests BeginDeviceTests(CProject& project, const DeviceTests* last)
{
    if (!project.IsMeasuring())
        InitScanDevices(project);
    return DeviceTests(UntestedDevices(project), last);
}

StartResult TestProjectDevices(CProject& project, bool unattended, StartOptions options, const DeviceTests* tests)
{
    WriteTrace("ZEL_AP1");
    const auto silent = FindSilentDevices(UntestedDevices(project), StartRequest(project),
                                          unattended && !options.Has(StartOption::Silent), tests);
    return silent ? DealWithSilentDevices(*silent, unattended, options) : StartResult::Cancelled;
}

StartResult TestAddedDevices(std::span<const int> devices)
{
    WriteTrace("ZEL_AP1");
    std::vector<int> indexes(devices.begin(), devices.end());
    std::erase_if(indexes, [](int index) { return !IsUntested(index); });
    return DealWithSilentDevices(FindSilentDevices(indexes), false, {});
}
