#include "app/commands/commands.h"

#include "app/commands/project_closing.h"
#include "app/commands/project_configuration.h"
#include "app/commands/texts.h"
#include "app/core/application.h"
#include "app/core/documents.h"
#include "app/core/shutdown.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/prompts.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/dataops/autofiles/auto_file_choice.h"
#include "engine/project/dataops/copying/successor.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/settings/files/file_selection.h"
#include "toolkit/bars/texts.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/printing/printers.h"
#include "toolkit/style/toolkit_context.h"
#include "workbench/main/window_openers.h"

namespace {

constexpr QRect InfoWindowRect{0, 0, 500, 700};

void OpenLocally()
{
    const QStringList paths = SelectProjectFiles(text::SelectProject);
    for (const QString& path : paths) {
        if (Connected<RemoteClient>().ZClientIsProjectInUseOnServer(NoConnection, path, paths.size() > 1) !=
            RemoteProjectUse::Unused)
            continue;
        const bool more = &path != &paths.last();
        if (!OpenDocumentFile(path) && more && AskQuestion(Format(text::LoadFailed, path)) != REQ_CONFIRMED)
            return;
    }
}

void SelectActiveProject()
{
    const std::vector<std::shared_ptr<CProject>> projects = ProjectDocuments();
    QStringList names;
    for (const std::shared_ptr<CProject>& project : projects)
        names += ShownProjectName(*project);
    const auto active = static_cast<int>(std::ranges::find(projects, GetActiveProject()) - projects.begin());
    if (const int row = RunSelectionWindow(names, text::SelectActiveProjectCaption, active); row >= 0)
        Connected<ProjectViews>().ActivateBaseWindow(*projects[static_cast<std::size_t>(row)]);
}

void SelectRecord(CProject& project)
{
    ViewAutoFileRecord(project);
    UpdateDataFileInfo(project);
    Connected<ProjectViews>().RefreshTitles(project);
}

void ShowInfo(CProject& project)
{
    if (XView* base = FindViewOfKind(&project, WindowKind::Base)) {
        ActivateView(*base)->Place(InfoWindowRect & TheMDIClient()->viewport()->rect().adjusted(0, 0, -1, -1));
        Connected<ProjectViews>().RefreshTitles(project);
    }
}

void ConvertToBatchFile(CProject& project)
{
    QString name;
    if (project.settings.autoFile.IsOn()) {
        ScanAutoFiles(project, {.progress = true});
        const std::optional<AFInfo> record = SelectAutoFileRecord(project);
        if (!record)
            return;
        name = record->name;
    }
    const std::scoped_lock lock(AutoFileListLock());
    project.autoFiles.pendingRecords.push_back({.name = name, .options = 1});
}

void SaveAsTemplate(const CProject& project)
{
    const QString path = SelectTemplateFile(FileUse::Save);
    if (path.isEmpty() || IsSamePath(path, project.files.path))
        return;
    if (CopyFileRange(project.files.path, path, 0, ToEndOfFile, ErrorMode::Show) != FILE_OK)
        return;
    // A template beside the project and of the same name shares its layouts.
    const QString layouts = ReplaceFileExtension(path, "pwm");
    const QString ownLayouts = GetLayoutFileName(project);
    if (IsSamePath(layouts, ownLayouts))
        return;
    RemoveFile(layouts);
    if (FileExists(ownLayouts))
        CopyFileRange(ownLayouts, layouts, 0, ToEndOfFile, ErrorMode::Show);
}

} // namespace

void HandleProjectCommands()
{
    if (TheWindowRegistry().IsRegistered(WindowKind::Configuration)) {
        HandleCommand(Cmd::NewProject, [] { CreateNewProject(); });
        HandleProjectCommand(Cmd::ProjectConfiguration, OpenProjectConfiguration);
    }
    HandleCommand(Cmd::OpenProject, OpenLocally);
    // As the entry shows it: another client may have changed the list. Opening renews the entry, hence the copy.
    for (CommandId id = Cmd::FirstRecentFile; id <= Cmd::LastRecentFile; ++id)
        HandleCommand(id, [id] { OnOpenRecentFile(QString(TheCommandRegistry().Find(id)->statusTip)); });
    HandleCommand(Cmd::CloseProject, [] { CloseProjectInteractive(*GetActiveProject()); });
    HandleCommand(Cmd::CloseAllProjects, CloseAllProjectsCommand);
    HandleCommand(Cmd::SelectActiveProject, SelectActiveProject);
    HandleProjectCommand(Cmd::SelectRecord, SelectRecord);
    HandleProjectCommand(Cmd::ProjectInfo, ShowInfo);
    if (IsConnected<BatchFiles>())
        HandleProjectCommand(Cmd::ConvertToBatchFile, ConvertToBatchFile);
    HandleProjectCommand(Cmd::CreateSuccessor, CreateSuccessorProject);
    HandleProjectCommand(Cmd::SaveAsTemplate, SaveAsTemplate);
    HandleCommand(Cmd::PrinterSetup, [] { ThePrinters().DoPrinterSetup(DialogOwner()); });
    HandleCommand(Cmd::SmartQuit, [] { TheApp().Closing().OnSmartQuit(); });
    HandleCommand(Cmd::Quit, [] { TheApp().Closing().OnClose(); });
}
