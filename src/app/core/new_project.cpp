#include "app/core/documents.h"

#include "app/core/main_window.h"
#include "app/core/texts.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_messages.h"
#include "engine/hooks/script_host.h"
#include "engine/project/change/take_over.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/relocation.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/user_access.h"
#include "features/batch/file/batch_paths.h"
#include "features/project_editor/config_commit.h"

namespace {

bool HasActiveDevice()
{
    for (int index = 0; index < DeviceCount(); ++index) {
        if (GetDevice(index).active)
            return true;
    }
    return false;
}

/// Empty for an empty project; nothing when cancelled.
std::optional<QString> AskTemplate(bool offerEmpty)
{
    const auto settings = Settings();
    QStringList files;
    GetSpecificFiles(files, settings->folders.templates, "*.pro", {.sort = FileSort::ByName});
    GetSpecificFiles(files, settings->folders.templates, "*.tml", {.clear = false});
    const bool offerExplorer = !settings->projects.hideTemplateInExplorer;
    if (files.isEmpty() && !offerExplorer)
        return QString();

    QStringList rows;
    if (offerEmpty && !settings->projects.hideEmptyTemplate)
        rows += LoadResourceText(text::EmptyProjectTemplate);
    const qsizetype explorerRow = offerExplorer ? rows.size() : -1;
    if (offerExplorer)
        rows += LoadResourceText(text::ExplorerTemplate);
    const qsizetype firstFileRow = rows.size();
    for (const QString& file : files)
        rows += GetFileBaseName(file);

    const int row = RunSelectionWindow(rows, text::SelectProjectTemplate, 0);
    if (row < 0)
        return std::nullopt;
    if (row != explorerRow)
        return files.value(row - firstFileRow);
    const QString file = ChooseFile(
        {.title = text::SelectProjectTemplate, .startFolder = settings->folders.templates, .pattern = "*.tml;*.pro"});
    return file.isEmpty() ? std::nullopt : std::optional(file);
}

bool IsBatchFileName(const QString& path)
{
    return path.endsWith(BatchFileExtension, Qt::CaseInsensitive);
}

std::optional<QString> ChooseTemplate(std::optional<int> batchUnit)
{
    const std::optional<PluginTemplate> answer = Connected<PluginHooks>().NewProject(batchUnit);
    if (!answer)
        return std::nullopt;
    const PluginTemplate& given = *answer;
    if (given.flags.IsEmpty() || given.flags.Has(TemplateFlag::Choice))
        return AskTemplate(!given.flags.Has(TemplateFlag::NoEmptyProject));
    if (!given.flags.HasAny({TemplateFlag::ProjectFile, TemplateFlag::BatchFile}))
        return QString();
    if (FileExists(given.file) || IsBatchFileName(given.file))
        return given.file;
    ServiceMessageText(LoadResourceText(text::NotFound) + '\n' + given.file);
    return std::nullopt;
}

/// What names recorded data, or files that stay with the template.
void ForgetRecordings(CProject& source)
{
    ClearChannelEvents(source);
    ProjectSettings& settings = source.settings;
    settings.dynamicAlarmFiles.clear();
    settings.alarms.useDynamicAlarmFile = false;
    settings.alarms.dynamicAlarmFileIndex = 0;
    settings.zeroMeasurement.records.clear();
    settings.zeroMeasurement.selected = -1;
    settings.measurementStarts.times.clear();
    settings.home = {};
    settings.batchRestore = {};
    // In a folder, the new project's copy goes by its own name.
    if (QString& copy = settings.secondCopy.path; copy.endsWith(ProjectFileExtension, Qt::CaseInsensitive))
        copy = GetFileDirectory(copy);
}

void CopyTemplate(CProject& project, const QString& path, Flags<ProjectOpenFlag> flags = {})
{
    std::shared_ptr<CProject> source = CreateProject(OpenKind::Hidden);
    if (OpenProjectWithBackup(*source, path, {.flags = flags}) == ProjectOpenResult::Opened) {
        ForgetRecordings(*source);
        TakeOverConfiguration(project, *source, TakeMath::Yes, true);
        NewProjectIdentity(project);
        project.run.condition.Set(ProjectState::NoRecordedData);
        Connected<WindowLayouts>().CopyLayouts(*source, project);
    }
    RemoveProjectDocument(source);
}

/// Null when the template is a batch file that cannot be read.
std::shared_ptr<CProject> CreateFromTemplate(const QString& path)
{
    const QString unpacked = IsBatchFileName(path) ? Connected<BatchFiles>().ExtractProjectFile(path) : QString();
    if (IsBatchFileName(path) && unpacked.isEmpty())
        return nullptr;
    const std::shared_ptr<CProject> project = CreateProject(OpenKind::Visible);
    if (!unpacked.isEmpty()) {
        CopyTemplate(*project, unpacked, ProjectOpenFlag::IgnoreOrigin);
        RemoveFile(unpacked);
    } else if (!path.isEmpty()) {
        CopyTemplate(*project, path);
    }
    return project;
}

QString NextUntitledPath()
{
    static int counter = 0;
    if (TheDeviceManagerSettings().projectMultiMode)
        return Format("*PRJ%d.PRO", counter++);
    counter = 2;
    return "*PRJ1.pro";
}

std::optional<int> ChooseServer(std::optional<int> batchUnit)
{
    if (batchUnit)
        return Connected<BatchSession>().RemoteConnection().value_or(NoConnection);
    return CheckUserRight(Right::RemoteNewProject) ? SelectProjectServer() : NoConnection;
}

/// The values are those that the project's script returns.
enum class NewProjectVerdict {
    Configure = 0,
    Drop = 1,
    Keep = 2
};

/// False when its plug-in has named it like another project, which is to stay.
bool NameAtOnce(CProject& project)
{
    const QString untitled = project.files.path;
    if (!Connected<PluginHooks>().DefineProjectName(project))
        return true;
    if (!MayTakeName(project)) {
        SetProjectPath(project, untitled);
        return false;
    }
    RemoveStaleFiles(project);
    ChangeProjectPath(project, project.files.path);
    return true;
}

NewProjectVerdict AskPluginAndScript(CProject& project)
{
    using enum NewProjectVerdict;
    const std::optional<Flags<NewProjectWish>> wishes = Connected<PluginHooks>().NewProjectCreated(project);
    if (!wishes)
        return Drop;
    if (wishes->Has(NewProjectWish::AskForName) && !NameAtOnce(project))
        return Drop;
    ScriptHost& scripts = Connected<ScriptHost>();
    scripts.TakeScriptReturnValue();
    if (scripts.CallScriptEvent(project, ScriptEvent::NewProjectCreated, {.waitForScripts = true})) {
        const auto verdict = static_cast<NewProjectVerdict>(scripts.TakeScriptReturnValue());
        if (verdict == Drop || verdict == Keep)
            return verdict;
    }
    return wishes->Has(NewProjectWish::Keep) ? Keep : Configure;
}

} // namespace

NewProjectResult CreateNewProject(std::optional<int> batchUnit)
{
    const std::optional<int> server = ChooseServer(batchUnit);
    if (!server)
        return NewProjectResult::Nothing;
    // A server has devices of its own.
    if ((*server == NoConnection || IsServiceClient()) && !HasActiveDevice()) {
        ServiceMessage(text::NoActiveInstrument);
        return NewProjectResult::Nothing;
    }
    const std::optional<QString> templatePath = *server == NoConnection ? ChooseTemplate(batchUnit) : QString();
    if (!templatePath)
        return NewProjectResult::Nothing;

    std::shared_ptr<CProject> project = CreateFromTemplate(*templatePath);
    if (!project)
        return NewProjectResult::Nothing;
    const QString untitled = NextUntitledPath();
    project->files.path = untitled;
    project->files.displayPath = untitled;
    project->remote.serverConnection = *server;
    if (batchUnit)
        project->batch = {
            .linked = true, .unitIndex = *batchUnit, .unitName = Connected<BatchSession>().UnitName(*batchUnit)};

    MainWindow& window = Connected<MainWindow>();
    if (const NewProjectVerdict verdict = AskPluginAndScript(*project); verdict != NewProjectVerdict::Drop) {
        const bool kept = verdict == NewProjectVerdict::Keep;
        project->run.condition.Assign(ProjectState::NeverSaved, !kept);
        window.OnUpdateFrameTitle();
        Connected<ExtrasMenu>().UpdateExtrasMenu();
        if (kept)
            return NewProjectResult::Kept;
        if (window.OpenConfigurationView(*project))
            return NewProjectResult::Configuring;
    }
    RemoveProjectDocument(project);
    return NewProjectResult::Nothing;
}
