#include "app/commands/rules/rules.h"

#include "app/core/application.h"
#include "app/core/main_tick.h"
#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/readiness.h"

#include <algorithm>

void SetRule(CommandId id, CommandRule rule, Lock lock)
{
    TheCommandRegistry().Application().SetRule(id, [rule = std::move(rule), lock] {
        CommandState state = rule();
        state.enabled = state.enabled && (lock == Lock::Ignored || !IsCommandLocked());
        return state;
    });
}

void SetProjectRule(CommandId id, ProjectRule rule, Lock lock)
{
    const auto ofActiveProject = [rule = std::move(rule)] {
        const std::shared_ptr<CProject> project = GetActiveProject();
        return project ? rule(*project) : CommandState(false);
    };
    SetRule(id, ofActiveProject, lock);
}

CommandRule NeedsRight(Right right)
{
    return [right] { return CheckUserRight(right); };
}

bool IsCommandLocked()
{
    return CommandLock::IsHeld() || TheApp().Tick().ProjectJobsPending() || !IsReadyForCommands();
}

bool HasRight(Right right, const CProject& project)
{
    return CheckUserRight(right, &project);
}

bool HasAnyRight(std::initializer_list<Right> rights, const CProject* project)
{
    return std::ranges::any_of(rights, [project](Right right) { return CheckUserRight(right, project); });
}

bool IsServiceReadyForProjects()
{
    return !IsServiceClient() || IsMasterControlOn() || ReadServiceStatus().state == ServiceState::Running;
}

bool MayOpenAnotherProject()
{
    return TheDeviceManagerSettings().projectMultiMode ||
           (!AreProjectsRunning() && !Connected<DockingBars>().IsScreenEditorOpen());
}

bool AreProjectsRunning()
{
    return TheEngine().GetProjectCount() > 0;
}

bool IsMeasuringOnServer(const CProject& project)
{
    return project.IsRemoteView() && Connected<RemoteCommands>().IsMeasuringOnServer(project);
}

bool HasLocalData(const CProject& project)
{
    return !project.IsRemoteView() || Connected<RemoteCommands>().HasLocalDataFolder(project);
}

bool HasDataToShow(const CProject& project)
{
    using enum ProjectState;
    return HasLocalData(project) && !project.run.condition.HasAny({NoRecordedData, AutoFileMissing, MathNotReady});
}

bool HasReferenceData(const CProject& project)
{
    return HasLocalData(project) && !project.settings.zeroMeasurement.records.empty() &&
           !project.run.condition.Has(ProjectState::MathNotReady);
}

bool IsBeingEdited(const CProject& project)
{
    using enum ProjectState;
    return project.run.condition.HasAny({NeverSaved, ConfigurationOpen, ScreenEditorOpen});
}
