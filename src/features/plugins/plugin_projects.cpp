#include "features/plugins/plugin.h"

#include "common/numbers/numeric.h"
#include "common/system/program_folders.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/settings/program/settings.h"
#include "features/batch/session/batch_manager.h"
#include "features/plugins/project_facts.h"

namespace {

/// No own printer, no entries, none selected: a project prints on the printers that its printouts name.
constexpr char PrinterLine[] = "0,0,0,0,0\n";

PluginText RestoreText(const CProject& project)
{
    return PluginText::OrNull(project.settings.batchRestore.batchFilePath);
}

QString MaskOf(const CProject& project)
{
    return project.batch.linked ? InputMaskOf(project.batch.unitIndex) : QString();
}

bool IsNew(const CProject& project)
{
    return project.run.condition.Has(ProjectState::NeverSaved);
}

} // namespace

std::optional<PluginTemplate> Plugin::NewProject(std::optional<int> batchUnit)
{
    const int unit = batchUnit.value_or(-1);
    const auto session = TheBatchManager().Snapshot();
    PluginCall call = m_library.Call("NewProject",
                                     {session->name, InputMaskOf(unit), session->database, GetProgramFolders().projects,
                                      Settings()->folders.templates},
                                     {unit});
    if (call.Exists() && !call.Run())
        return std::nullopt;
    return PluginTemplate{Flags<TemplateFlag>::FromRaw(call.requests), call.Text()};
}

std::optional<Flags<NewProjectWish>> Plugin::NewProjectCreated(CProject& project)
{
    PluginCall call =
        m_library.Call("NewProjectCreated",
                       {Text::Path(&project), TheBatchManager().Snapshot()->name, MaskOf(project),
                        GetProgramFolders().projects, Text::Guid(&project), RestoreText(project)},
                       {ModeOf(project), project.batch.linked, project.batch.unitIndex, project.channels.Count()});
    if (call.Exists() && !call.Run())
        return std::nullopt;
    const std::uint32_t wishes = call.requests & (ZELK_ASK_FOR_NAME | ZELK_KEEP_PROJECT);
    call.requests &= ~wishes;
    call.ProcessPluginRequests(&project);
    return Flags<NewProjectWish>::FromRaw(wishes);
}

bool Plugin::DefineProjectName(CProject& project)
{
    PluginCall call =
        m_library.Call("DefineProjectName", {Text::Path(&project), MaskOf(project), GetProgramFolders().projects},
                       {ModeOf(project), project.batch.linked, project.batch.unitIndex});
    if (!call.Run(std::int32_t{0}))
        return false;
    const QString path = call.Text();
    if (path.isEmpty() || path.startsWith('*'))
        return false;
    // The new project must not take the files of one that records into them, or that cannot be closed now.
    const std::shared_ptr<CProject> namesake = FindLoadedProject(path);
    if (namesake && namesake.get() != &project && (namesake->IsMeasuring() || !CloseProject(*namesake)))
        return false;
    SetProjectPath(project, path);
    call.ProcessPluginRequests(&project);
    return true;
}

void Plugin::ProjectLoaded(CProject& project)
{
    PluginCall call =
        m_library.Call("ProjectLoaded", {Text::Path(&project), RestoreText(project), Text::Guid(&project), PrinterLine},
                       {ModeOf(project), project.channels.Count()});
    if (!call.Exists())
        return;
    call.Run();
    project.run.jobs.Store({});
    call.ProcessPluginRequests(&project);
}

bool Plugin::CheckProjectConfiguration(CProject& project)
{
    PluginCall call =
        m_library.Call("CheckProjectConfiguration", {Text::Path(&project)},
                       {ModeOf(project), project.channels.Count(), IsNew(project), BatchNumberOf(project)});
    return !call.Exists() || call.RunOnJobs(project);
}

void Plugin::ProjectConfigurationChanged(CProject& project)
{
    m_library
        .Call("ProjectConfigurationChanged", {Text::Path(&project)},
              {ModeOf(project), IsNew(project), project.channels.Count()})
        .RunOnJobs(project);
}

QString Plugin::PC_AddCustomButtons(CProject& project, int button)
{
    std::int32_t reserved = 0;
    PluginCall call = m_library.Call("PC_AddCustomButtons", {Text::Path(&project)}, {ModeOf(project), button});
    return call.Run(&reserved) ? call.Text() : QString();
}

void Plugin::PC_CustomFunction(CProject& project, int button, std::span<const int> marks)
{
    m_library
        .Call("PC_CustomFunction", {Text::Path(&project), marks.data(), RestoreText(project)},
              {ModeOf(project), button, OriginOf(project), BatchNumberOf(project), project.channels.Count()})
        .RunOnJobs(project);
}

void Plugin::PC_ChannelAdded(CProject& project, int firstNumber, int count)
{
    m_library.Call("PC_ChannelAdded", {Text::Path(&project)}, {ModeOf(project), firstNumber, count}).RunOnJobs(project);
}

bool Plugin::PrepareMeasurement(CProject& project)
{
    PluginCall call = m_library.Call("PrepareMeasurement",
                                     {Text::Path(&project), Text::Guid(&project), PrinterLine, BatchTextOf(project)},
                                     {ModeOf(project), project.HasRecordedData(), project.channels.Count()});
    return !call.Exists() || call.RunOnJobs(project);
}

void Plugin::ProjectStarted(CProject& project)
{
    const double interval = project.settings.interval.seconds;
    m_library
        .Call("ProjectStarted",
              {Text::Path(&project), project.files.onlineDataFile.Get(), Text::Guid(&project), &interval},
              {ModeOf(project), project.channels.Count(), project.batch.linked, project.batch.unitIndex,
               TruncateToInt(interval), project.run.kind.Has(RunKind::Reference), project.run.kind.Has(RunKind::Test)})
        .RunOnJobs(project);
}

void Plugin::ProjectStopped(CProject& project)
{
    m_library
        .Call("ProjectStopped", {Text::Path(&project), project.files.onlineDataFile.Get(), Text::Guid(&project)},
              {ModeOf(project), project.channels.Count()})
        .Ask(&project);
}

std::optional<QString> Plugin::OnlineRecordName(const CProject& project, const QString& proposed)
{
    PluginBuffer buffer(proposed);
    PluginCall call =
        m_library.Call("OnlineRecordName", {Text::Path(&project), Text::Guid(&project), buffer}, {ModeOf(project)});
    return call.Run() ? std::optional(buffer.Text()) : std::nullopt;
}

bool Plugin::AutoFileCreated(CProject& project, const QString& newFile, const QString& oldFile)
{
    return m_library
        .Call("AutoFileCreated", {Text::Path(&project), newFile, oldFile, Text::Guid(&project)}, {ModeOf(project)})
        .Run();
}

void Plugin::DAFCreated(CProject& project)
{
    m_library.Call("DAFCreated", {Text::Path(&project), Text::Guid(&project)}, {ModeOf(project)}).RunOnJobs(project);
}

void Plugin::AddEvent(CProject& project, const QString& text, TimeValue time, const QString& userName,
                      const QString& userId)
{
    m_library
        .Call("AddEvent", {Text::Path(&project), text, userName, userId},
              {ModeOf(project), static_cast<std::intptr_t>(time)})
        .Run();
}
