#include "app/commands/rules/rules.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/save_target.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"

#include <algorithm>

namespace {

bool IsMeasurable(ProjectOrigin origin)
{
    return origin == ProjectOrigin::Local || origin == ProjectOrigin::DeviceDownload;
}

bool CanStart(const CProject& project)
{
    return (IsMeasurable(project.settings.origin) ||
            (project.IsRemoteView() && IsMeasurable(project.settings.storedOrigin))) &&
           !project.IsMeasuring() && !IsBeingEdited(project) && !project.document.closing;
}

bool IsRunningAnywhere(const CProject& project)
{
    return project.IsMeasuring() || IsMeasuringOnServer(project);
}

/// The batch manager starts and stops the projects of its units.
bool IsUnderUserControl(const CProject& project)
{
    return !project.batch.linked || IsMasterControlOn();
}

bool MayControlOnServer(const CProject& project, bool whileRunning)
{
    return !project.batch.linked && HasRight(Right::RemoteStartStop, project) &&
           IsMeasuringOnServer(project) == whileRunning;
}

bool MayStart(const CProject& project)
{
    if (!CanStart(project))
        return false;
    if (project.IsRemoteView())
        return MayControlOnServer(project, false);
    return !IsServiceClient() && !IsServiceMode() && IsDataAcquisitionServer() && IsUnderUserControl(project) &&
           HasRight(Right::StartMeasurement, project);
}

bool MayStop(const CProject& project)
{
    // Anybody can switch master control on from the command line, so it stands in for no right.
    if (IsMasterControlOn())
        return HasRight(project.IsRemoteView() ? Right::RemoteStartStop : Right::StopMeasurement, project);
    if (project.IsRemoteView())
        return MayControlOnServer(project, true);
    return project.IsMeasuring() && IsUnderUserControl(project) && HasRight(Right::StopMeasurement, project);
}

CommandState PauseState(const CProject& project)
{
    const bool running = project.IsMeasuring() && !project.IsRemoteView();
    return {running && IsUnderUserControl(project) && HasRight(Right::PauseMeasurement, project),
            running && !project.run.state.Has(RunState::Polling)};
}

bool MayTest(const CProject& project)
{
    if (!CanStart(project))
        return false;
    if (project.IsRemoteView())
        return MayControlOnServer(project, false);
    return !IsServiceClient() && !project.batch.linked && IsDataAcquisitionServer() &&
           HasRight(Right::TestMeasurement, project);
}

bool CanOpenOnlineWindow(const CProject& project)
{
    return ((project.IsMeasuring() && !IsTestOrReferenceRun(project)) || project.IsRemoteView()) &&
           !project.run.condition.Has(ProjectState::MeasurementEnded) && HasRight(Right::OnlineWindows, project);
}

bool HasServiceLink()
{
    return !IsServiceClient() || IsMasterControlOn() || Connected<RemoteClient>().IsCompanionConnected();
}

bool MayOpenManager()
{
    return CheckUserRight(Right::DaqManager) && (IsDataAcquisitionServer() || AnyRemoteSessionEnabled()) &&
           (!IsServiceClient() || IsServiceConnectionOpen());
}

bool MayOpenAlarmWindow()
{
    return CheckUserRight(Right::OpenAlarmWindow) &&
           (AreProjectsRunning() || AnyRemoteSessionEnabled() || IsServiceClient()) && HasServiceLink();
}

bool MaySetAlarms(const CProject& project)
{
    return !project.run.condition.HasAny({ProjectState::NeverSaved, ProjectState::ConfigurationOpen}) &&
           HasAnyRight({Right::SetAlarmOnOff, Right::SetAlarmValue, Right::SetAlarmDelay}, &project);
}

bool MayLogEvent(const CProject& project)
{
    const ProjectOrigin origin = project.settings.origin;
    return (origin == ProjectOrigin::Local || origin == ProjectOrigin::RemoteView ||
            origin == ProjectOrigin::ReceivedFile) &&
           !project.saving.underMaintenance && !project.files.IsUnnamed() && HasRight(Right::LogEvent, project);
}

bool MaySaveManually(const CProject& project)
{
    return IsRunningAnywhere(project) && !IsTestOrReferenceRun(project) &&
           (project.settings.origin == ProjectOrigin::Local || project.IsRemoteView()) &&
           HasRight(Right::ManualSaving, project);
}

bool MayEnterKeyValues()
{
    return std::ranges::count(ConfiguredDevices(), DeviceType::KEYDRV, &DeviceInterfaceData::type) > 0 &&
           CheckUserRight(Right::KeyboardValues);
}

} // namespace

void SetAcquisitionRules()
{
    SetProjectRule(Cmd::Start, MayStart);
    SetProjectRule(Cmd::Stop, MayStop);
    SetProjectRule(Cmd::Pause, PauseState);
    SetProjectRule(Cmd::Test, MayTest);
    SetProjectRule(Cmd::ReferenceMeasurement, [](const CProject& project) {
        return IsDataAcquisitionServer() && CanStart(project) && !project.IsRemoteView() &&
               HasRight(Right::ReferenceMeasurement, project);
    });

    for (const CommandId id : {Cmd::TextWindow, Cmd::TrendWindow, Cmd::SoloWindow, Cmd::BarWindow, Cmd::ProfileWindow})
        SetProjectRule(id, CanOpenOnlineWindow);
    SetProjectRule(Cmd::ImageWindow, [](const CProject& project) {
        return CanOpenOnlineWindow(project) && CountCameraDevices(project) > 0;
    });
    SetProjectRule(Cmd::LongTermTrendWindow, [](const CProject& project) {
        return project.settings.longTermBuffer.enabled && !project.IsRemoteView() && CanOpenOnlineWindow(project);
    });

    SetRule(Cmd::DAManager, MayOpenManager);
    SetRule(Cmd::AlarmWindow, MayOpenAlarmWindow);
    SetRule(Cmd::MessageWindow, [] { return CheckUserRight(Right::MessageWindow) && HasServiceLink(); });
    SetProjectRule(Cmd::AlarmSettings, MaySetAlarms, Lock::Ignored);
    SetProjectRule(Cmd::LogUserEvent, MayLogEvent);
    SetProjectRule(Cmd::ManualSaving, MaySaveManually);
    SetRule(Cmd::KeyInputValue, MayEnterKeyValues, Lock::Ignored);
    const auto mayUpdateDevices = [](const CProject& project) {
        return project.run.condition.Has(ProjectState::SetsDeviceAlarms) && IsRunningAnywhere(project) &&
               IsServiceReadyForProjects();
    };
    SetProjectRule(Cmd::UpdateDeviceSetup, mayUpdateDevices, Lock::Ignored);
    SetRule(
        Cmd::PluginStart, [] { return Connected<PluginHooks>().CTStartEnable(); }, Lock::Ignored);
}
