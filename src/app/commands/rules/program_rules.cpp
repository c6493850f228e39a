#include "app/commands/rules/rules.h"

#include "app/core/application.h"
#include "common/connector.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/last_settings.h"
#include "engine/settings/users/user_access.h"
#include "features/scripting/script_runner.h"
#include "workbench/main/docking_bars.h"

namespace {

bool MayChangeSettings()
{
    const std::shared_ptr<CProject> project = GetActiveProject();
    return !project || !project->document.modified;
}

bool MaySetTarget()
{
    return CheckUserRight(Right::RemoteNewProject) && CheckUserRight(Right::RemoteOpenProject) &&
           CheckUserRight(Right::RemoteStartStop) && AnyRemoteSessionEnabled();
}

bool MayUnlock(const CProject& project)
{
    return IsDataAcquisitionServer() && project.IsRemoteView() && HasRight(Right::AdminSettings, project);
}

CommandState ProcessWindowState()
{
    return {CheckUserRight(Right::HideProcessWindow) && !Connected<DockingBars>().IsScreenEditorOpen(),
            LastSettings()->processWindowHidden};
}

void SetScriptRules()
{
    SetRule(Cmd::RunScript, [] {
        ScriptRunner& scripts = TheApp().Scripts();
        return scripts.HasScriptEngine() && !scripts.IsScriptRunning() && CheckUserRight(Right::Script);
    });
    for (CommandId id = Cmd::FirstToolBarScript; id <= Cmd::LastToolBarScript; ++id)
        SetRule(id, [] { return TheApp().Scripts().HasScriptEngine() && CheckUserRight(Right::Script); });
    SetRule(Cmd::DefineToolBarScripts, NeedsRight(Right::UserToolbarAdministration));
    SetRule(Cmd::ActivateToolBar, [] {
        return CommandState(CheckUserRight(Right::UserToolbarAdministration), LastSettings()->userToolbarActive);
    });
    SetRule(Cmd::CustomizeToolBar,
            [] { return LastSettings()->userToolbarActive && CheckUserRight(Right::UserToolbarAdministration); });
}

void SetWindowRules()
{
    SetRule(Cmd::Cascade, NeedsRight(Right::CascadeWindows), Lock::Ignored);
    SetRule(Cmd::Tile, NeedsRight(Right::TileWindows), Lock::Ignored);
    SetRule(Cmd::CloseAllWindows, NeedsRight(Right::CloseAllWindows), Lock::Ignored);
    SetRule(Cmd::ShowWorkingDirectory, NeedsRight(Right::ShowWorkingDirectory), Lock::Ignored);
    SetRule(Cmd::LockMainFrame,
            [] { return CommandState(CheckUserRight(Right::LockFrameWindow), LastSettings()->kioskParts != 0); });
    SetRule(Cmd::HideProcessWindow, ProcessWindowState, Lock::Ignored);
    SetRule(
        Cmd::PrintProcessWindow, [] { return Connected<DockingBars>().CanPrintStatusWindow(); }, Lock::Ignored);
}

} // namespace

void SetProgramRules()
{
    SetRule(Cmd::ProgramSettings, MayChangeSettings);
    for (const CommandId id : {Cmd::DeviceConfiguration, Cmd::RemoteConnection})
        SetRule(id, [] { return true; });
    SetRule(Cmd::InterfaceConfiguration, NeedsRight(Right::Interfaces));
    SetRule(Cmd::AdditionalHardware, NeedsRight(UnlistedRight::AdditionalHardware));
    SetRule(Cmd::PrintLayout, NeedsRight(Right::PrintLayout));
    for (const CommandId id : {Cmd::KrsSettings, Cmd::ServiceOperations})
        SetRule(id, NeedsRight(Right::ServiceManager), Lock::Ignored);
    SetRule(Cmd::SetTargetComputer, MaySetTarget, Lock::Ignored);
    SetProjectRule(Cmd::UnlockProject, MayUnlock, Lock::Ignored);
    SetScriptRules();
    SetWindowRules();
}
