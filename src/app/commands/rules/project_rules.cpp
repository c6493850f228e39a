#include "app/commands/rules/rules.h"

#include "common/connector.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/daf_state.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/user_file.h"
#include "engine/settings/users/users.h"
#include "workbench/main/command_lock.h"
#include "workbench/main/docking_bars.h"
#include "workbench/main/window_openers.h"

#include <algorithm>

namespace {

bool IsConfigurationOpen()
{
    return std::ranges::any_of(ProjectDocuments(), [](const auto& project) {
        return project->run.condition.Has(ProjectState::ConfigurationOpen);
    });
}

bool IsBatchFile(const CProject& project)
{
    return project.settings.origin == ProjectOrigin::BatchFile;
}

/// A remote view's files can be changed only where its server is the service on this computer.
bool OwnsItsFiles(const CProject& project)
{
    return !project.IsRemoteView() || IsServiceClient();
}

bool HasAutoFiles(const CProject& project)
{
    // The list may be under a long scan of its folder; the menu does not wait for that.
    const std::unique_lock lock(AutoFileListLock(), std::try_to_lock);
    return lock ? !project.autoFiles.list.empty() : project.settings.autoFile.IsOn();
}

bool MayQuit()
{
    return CheckUserRight(IsDataAcquisitionServer() ? Right::QuitServer : Right::QuitClient) &&
           !IsConfigurationOpen() && !Connected<BatchSession>().IsActive();
}

bool MayOpenFromServer()
{
    const bool modeAllows =
        IsServiceClient() ? IsServiceReadyForProjects() : IsMasterControlOn() || !IsDataAcquisitionServer();
    return modeAllows && (AnyRemoteSessionEnabled() || IsServiceClient()) && CheckUserRight(Right::OpenFromServer);
}

bool MayLoadIntoServer()
{
    if (!CheckUserRight(Right::RemoteOpenProject))
        return false;
    if (IsServiceClient())
        return ReadServiceStatus().state == ServiceState::Running;
    return IsServiceMode() || (!IsDataAcquisitionServer() && AnyRemoteSessionEnabled());
}

bool MayClose(const CProject& project)
{
    if (project.run.condition.HasAny({ProjectState::ScreenEditorOpen, ProjectState::NeverSaved}) ||
        project.IsMeasuring())
        return false;
    if (project.batch.linked &&
        (Connected<BatchSession>().IsActive() || (IsServiceClient() && ReadServiceStatus().sessionActive)))
        return false;
    return IsBatchFile(project) ? HasRight(Right::LoadBatchFile, project)
                                : HasAnyRight({Right::CloseProject, Right::RemoteCloseProject}, &project);
}

bool MayConfigure(const CProject& project)
{
    if (project.IsRemoteView() && !CheckUserRight(Right::RemoteProjectConfiguration))
        return false;
    if ((project.IsMeasuring() && project.run.kind.Has(RunKind::Reference)) ||
        project.run.condition.Has(ProjectState::ScreenEditorOpen))
        return false;
    return HasAnyRight({Right::BaseSettings, Right::ViewSettings, UnlistedRight::Configuration}, &project);
}

bool MayCloseAllProjects()
{
    const auto isIdle = [](const std::shared_ptr<CProject>& project) { return !project->IsMeasuring(); };
    const bool hasWork =
        std::ranges::any_of(ProjectDocuments(), isIdle) || Connected<RemoteClient>().ProjectServerConnection() >= 0;
    return hasWork && CheckUserRight(Right::CloseProject) && IsServiceReadyForProjects();
}

bool MayChangePassword()
{
    const auto users = Users();
    const UserInfo* user = users->LoggedInUser();
    // The backup copy of the users would lose it again.
    return !Settings()->userFile.useKrs && !IsUsingBackupUserFile() && user && !users->IsAdministratorLoggedIn() &&
           // The directory would not learn of the new one, and refuse it at the next login.
           !users->session.directoryMode && !user->flags.Has(UserFlag::USER_CANNOT_CHANGE_PASSWORD);
}

bool MayEditScreens(const CProject& project)
{
    return (!project.IsMeasuring() || IsMasterControlOn()) &&
           !project.run.condition.Has(ProjectState::ConfigurationOpen) && OwnsItsFiles(project) &&
           !Connected<DockingBars>().IsScreenEditorOpen() && HasRight(Right::ProcessScreenEditor, project);
}

void SetOpeningRules()
{
    SetRule(Cmd::NewProject, [] {
        return HasAnyRight({Right::NewProject, Right::RemoteNewProject}) && MayOpenAnotherProject() &&
               IsServiceReadyForProjects();
    });
    const auto mayOpen = [] { return CheckUserRight(Right::OpenProject) && MayOpenAnotherProject(); };
    SetRule(Cmd::OpenProject, mayOpen);
    for (CommandId id = Cmd::FirstRecentFile; id <= Cmd::LastRecentFile; ++id)
        SetRule(id, mayOpen);
    SetRule(Cmd::OpenFromServer, MayOpenFromServer);
    SetRule(Cmd::LoadIntoServer, MayLoadIntoServer, Lock::Ignored);
    SetRule(Cmd::OpenProjectList, [] { return CheckUserRight(Right::OpenProject) && IsServiceReadyForProjects(); });
    SetProjectRule(Cmd::CloseProject, MayClose);
    SetRule(Cmd::CloseAllProjects, MayCloseAllProjects, Lock::Ignored);
    SetRule(
        Cmd::SelectActiveProject, [] { return !ProjectDocuments().empty(); }, Lock::Ignored);
}

void SetTransferRules()
{
    for (const CommandId id : {Cmd::ImportDeviceFormat, Cmd::ImportAscii})
        SetRule(id, [] { return CheckUserRight(Right::ImportFile) && MayOpenAnotherProject(); });
    SetRule(Cmd::DownloadMemory, NeedsRight(Right::MemoryDownload));
    SetRule(Cmd::ImportMemoryCard, NeedsRight(UnlistedRight::MemoryCard));
    for (const CommandId id : {Cmd::ExportChannelData, Cmd::ExportLimitExceedings})
        SetProjectRule(id, [](const CProject& project) {
            return HasDataToShow(project) && HasRight(Right::ExportPrint, project);
        });
    SetProjectRule(Cmd::ExportReferenceFile, [](const CProject& project) {
        return HasReferenceData(project) && HasRight(Right::ExportPrint, project);
    });
    SetProjectRule(Cmd::ExportToOtherPrograms, HasDataToShow);
}

void SetExtrasRules()
{
    SetRule(Cmd::ManageProjectLists, NeedsRight(Right::EditProjectList));
    SetRule(Cmd::PrinterSetup, NeedsRight(Right::PrinterSetup));
    SetProjectRule(Cmd::ScreenEditor, MayEditScreens, Lock::Ignored);
    SetProjectRule(Cmd::SaveAsTemplate, [](const CProject& project) {
        return !IsBatchFile(project) && !IsBeingEdited(project) && HasRight(Right::SaveTemplate, project);
    });
    SetProjectRule(Cmd::CreateSuccessor, [](const CProject& project) {
        // In the alternative folder, the predecessor would keep data that still belong to those at home.
        return project.settings.home.path.Get().isEmpty() && !project.IsMeasuring() && !IsMeasuringOnServer(project) &&
               OwnsItsFiles(project) && !project.files.IsUnnamed() && HasRight(Right::SuccessorProject, project);
    });
    SetProjectRule(Cmd::ConvertToBatchFile, [](const CProject& project) {
        return project.settings.electronicRecords.enabled && project.HasRecordedData() &&
               HasRight(Right::AutoFileToBatchFile, project);
    });
}

void SetDynamicAlarmRules()
{
    // The files lie beside the project file. Those of a view would never reach its server, which then refuses to start.
    const auto mayHandle = [](const CProject& project) {
        return !project.IsRemoteView() && HasRight(Right::DynamicAlarmFileSettings, project);
    };
    const auto mayChange = [=](const CProject& project) {
        const bool editing =
            std::ranges::any_of(ProjectDocuments(), [](const auto& open) { return open->daf.beingEdited; });
        return !editing && mayHandle(project);
    };
    SetProjectRule(Cmd::NewDynamicAlarmFile, [=](const CProject& project) {
        return HasAutoFiles(project) && project.settings.format.saveMode == SaveMode::FixedBlocks && mayChange(project);
    });
    SetProjectRule(Cmd::EditDynamicAlarmFile, [=](const CProject& project) {
        return !project.settings.dynamicAlarmFiles.empty() && mayChange(project);
    });
    SetProjectRule(Cmd::DeleteDynamicAlarmFile, [=](const CProject& project) {
        return !project.settings.dynamicAlarmFiles.empty() && !project.daf.beingEdited && mayHandle(project);
    });
    SetProjectRule(Cmd::SuspendAlarmChecking, [](const CProject& project) {
        return CommandState(project.settings.alarms.useDynamicAlarmFile && project.IsMeasuring() &&
                                HasRight(Right::DynamicAlarmFileSettings, project),
                            project.daf.checkingSuspended.load());
    });
}

bool HasLayouts(LayoutList list, const CProject* project = nullptr)
{
    return Connected<WindowLayouts>().HasLayouts(list, project);
}

bool MaySaveLayouts(const CProject& project)
{
    return !IsBatchFile(project) && project.settings.origin != ProjectOrigin::ReceivedFile &&
           HasRight(Right::SaveWindowLayout, project);
}

void SetLayoutRules()
{
    const auto hasAny = [](const CProject& project) {
        return HasLayouts(LayoutList::Project, &project) || HasLayouts(LayoutList::Common);
    };
    const auto listWithRight = [](LayoutList list, Right right) {
        return [=] { return HasLayouts(list) && CheckUserRight(right); };
    };
    SetProjectRule(Cmd::SaveWindowLayout, MaySaveLayouts);
    SetProjectRule(Cmd::SelectWindowLayout, [=](const CProject& project) {
        return hasAny(project) && HasRight(Right::LoadWindowLayout, project);
    });
    SetProjectRule(Cmd::DeleteWindowLayout, [](const CProject& project) {
        return HasLayouts(LayoutList::Project, &project) && HasRight(Right::SaveWindowLayout, project);
    });
    SetProjectRule(Cmd::WindowLayoutSettings, [=](const CProject& project) {
        return hasAny(project) && OwnsItsFiles(project) && MaySaveLayouts(project);
    });
    SetProjectRule(Cmd::SaveCommonLayout,
                   [](const CProject& project) { return HasRight(Right::SaveWindowLayout, project); });
    SetRule(Cmd::DeleteCommonLayout, listWithRight(LayoutList::Common, Right::SaveWindowLayout));
    SetRule(Cmd::CommonLayoutSettings, listWithRight(LayoutList::Common, Right::SaveWindowLayout), Lock::Ignored);
    SetRule(Cmd::SelectMultiProjectLayout, listWithRight(LayoutList::MultiProject, Right::LoadWindowLayout));
    SetRule(Cmd::SaveMultiProjectLayout, NeedsRight(Right::SaveWindowLayout));
    SetRule(Cmd::DeleteMultiProjectLayout, listWithRight(LayoutList::MultiProject, Right::SaveWindowLayout));
}

} // namespace

void SetProjectRules()
{
    SetOpeningRules();
    SetProjectRule(Cmd::SelectRecord, [](const CProject& project) {
        return HasLocalData(project) && HasAutoFiles(project) && HasRight(Right::SelectAutoFileRecord, project);
    });
    SetRule(Cmd::ProjectData, [] { return true; });
    const auto mayShowInfo = [](const CProject& project) {
        return FindViewOfKind(&project, WindowKind::Base) && HasRight(Right::Any, project);
    };
    SetProjectRule(Cmd::ProjectInfo, mayShowInfo, Lock::Ignored);
    SetProjectRule(Cmd::ProjectConfiguration, MayConfigure);
    SetTransferRules();
    SetExtrasRules();
    SetDynamicAlarmRules();
    SetLayoutRules();
    SetRule(Cmd::ChangePassword, MayChangePassword);
    SetRule(
        Cmd::Logout, [] { return Users()->session.loggedIn && !CommandLock::IsHeld(); }, Lock::Ignored);
    SetRule(Cmd::SmartQuit,
            [] { return AreProjectsRunning() && CheckUserRight(Right::SmartQuit) && !IsConfigurationOpen(); });
    SetRule(Cmd::Quit, MayQuit);
}
