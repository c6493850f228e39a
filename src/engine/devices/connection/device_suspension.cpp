#include "engine/devices/connection/device_suspension.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/system/measurement_rest.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/table/device_type_table.h"
#include "engine/devices/texts.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/users/users.h"

namespace {

constexpr double ServiceAnswerSeconds = 30;

/// The service granted the last lock request.
std::atomic<bool> holdsRemoteLock = false;

RemoteClient& Service()
{
    return Connected<RemoteClient>();
}

std::optional<ServiceAnswer> AskService(ZServMessage message, const RemotePayload& request)
{
    const WaitCursor waitCursor;
    return Service().AskService(message, request, ServiceAnswerSeconds);
}

bool IsCompanionOfService()
{
    return IsServiceClient() && Service().IsServiceConnectionOpen();
}

bool SuspendInService(int index, SuspendMode mode)
{
    DeviceInterfaceData& device = GetDevice(index);
    WriteTrace("SuspendDevice");
    const RemotePayload request{.value = index,
                                .extra = static_cast<int>(mode),
                                .text = FormatStored("%s\n%s", GetUserId(), GetCurrentUserName())};
    if (mode == SuspendMode::Running) {
        const ServiceAnswer answer = AskService(ZSERV_MSG_SUSPEND_DEVICE, request).value_or(ServiceAnswer());
        const bool resumed = answer.value > 0;
        if (device.inUseSecondary && (!resumed || answer.extra != 0))
            ServiceMessage(text::DeviceNotReady);
        if (!resumed)
            return false;
    } else if (!Service().ZClientSendMessage(LocalServiceConnection, ZSERV_MSG_SUSPEND_DEVICE, request)) {
        return false;
    }
    device.suspendAtStart = mode;
    return true;
}

/// Also true of a device that was suspended before its project started, and so was never prepared.
bool IsPartOfMeasurement(int index)
{
    return IsDeviceInUse(index) || GetDevice(index).engineRunMark != PollState::Unused;
}

/// What still waits for the end of a call counts, so that it can be taken back.
bool IsInModeAlready(const DeviceInterfaceData& device, SuspendMode mode)
{
    return (device.EffectiveSuspendMode() == SuspendMode::Running) == (mode == SuspendMode::Running);
}

bool SuspendLocally(int index, SuspendMode mode, const SuspendOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    if (!device.suspendSupported)
        return false;
    Connected<DeviceMeasurementHooks>().LogDeviceSuspended(index, options.log);
    (device.engineRunMark != PollState::Unused ? device.suspend : device.suspendAtStart) = mode;
    device.autoSuspended = false;
    WakeMeasurement();
    return true;
}

bool ResumeLocally(int index, const SuspendOptions& options)
{
    DeviceInterfaceData& device = GetDevice(index);
    DeviceMeasurementHooks& measurement = Connected<DeviceMeasurementHooks>();
    if (!IsPartOfMeasurement(index)) {
        device.suspendAtStart = SuspendMode::Running;
        // It was left out when the program started. Beside a service, the device runs there.
        if (device.autoRun.runsWithoutProject && !IsServiceClient())
            measurement.PrepareResumedDevice(index);
        return true;
    }
    if (!CheckDeviceCommunication(index, options.quietTest ? TestReport::Never : TestReport::OnFailure))
        return false;
    if (!device.deviceInfoRead && !measurement.PrepareResumedDevice(index))
        return false;
    device.suspend = SuspendMode::Running;
    WakeMeasurement();
    if (options.log)
        measurement.LogDeviceResumed(index);
    return true;
}

void AuditSuspension(int index, bool suspended, const SuspendOptions& options)
{
    const QString change =
        Format("%s: %s(%s)", GetDevice(index).name, suspended ? text::On : text::Off, suspended ? text::Off : text::On);
    TheAuditTrail().LogProjectAction(AuditAction::DeviceSuspensionChanged, nullptr,
                                     {.text = change, .user = options.userName, .userId = options.userId});
}

} // namespace

bool SuspendDevice(int index, SuspendMode mode, const SuspendOptions& options)
{
    const DeviceInterfaceData& device = GetDevice(index);
    if (device.suspendSupported && !IsServiceMode() && Service().IsServiceConnectionOpen()) {
        if (!SuspendInService(index, mode))
            return false;
    } else {
        if (IsInModeAlready(device, mode))
            return true;
        const bool suspending = mode != SuspendMode::Running;
        if (!(suspending ? SuspendLocally(index, mode, options) : ResumeLocally(index, options)))
            return false;
        AuditSuspension(index, suspending, options);
    }
    if (options.save)
        SaveCfgFile();
    return true;
}

bool LockRemoteDevice(int index, bool force)
{
    if (Service().AreDeviceLocksOff())
        return true;
    holdsRemoteLock = false;
    if (!IsCompanionOfService() || (!IsDeviceInUse(index) && !force) ||
        HasDeviceTrait(GetDevice(index).type, DeviceTrait::NeedsNoRemoteLock))
        return true;
    const auto answer = AskService(ZSERV_MSG_LOCK_DEVICE, {.value = index, .extra = true});
    if (!answer)
        ServiceMessage(text::OperationFailed);
    holdsRemoteLock = answer && answer->value == 1;
    return answer.has_value();
}

void UnlockRemoteDevice(int index)
{
    if (Service().AreDeviceLocksOff() || !IsCompanionOfService() || !holdsRemoteLock.exchange(false))
        return;
    const auto answer = AskService(ZSERV_MSG_LOCK_DEVICE, {.value = index, .extra = false});
    if (!answer || answer->value <= 0)
        ServiceMessage(text::OperationFailed);
}
