#include "features/automation/tron_call.h"

#include "common/binary_io.h"
#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/message_log.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/gui_call.h"
#include "common/texts.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/engine/start_mark.h"
#include "engine/acquisition/engine/start_request.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/acquisition/manager/manager_commands.h"
#include "engine/hooks/print_queue.h"
#include "engine/hooks/remote_commands.h"
#include "engine/hooks/script_host.h"
#include "engine/project/change/stored_changes.h"
#include "engine/project/daf/daf_file.h"
#include "engine/project/dataops/autofiles/auto_file_list.h"
#include "engine/project/file/file_names.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/autofiles/auto_file_change.h"
#include "engine/project/scan/daf_buffers.h"
#include "engine/settings/messages/messages.h"
#include "features/scripting/project_api.h"

namespace {

/// For the methods to which an unknown project is no failure.
template <void (*Work)(TronCall&, CProject&)>
bool IfOpen(TronCall& call)
{
    if (const std::shared_ptr<CProject> project = call.Project())
        Work(call, *project);
    return true;
}

void GetProjectAlarmState(TronCall& call, CProject& project)
{
    call.SetInt("state", static_cast<int>(project.alarms.summary.Raw()));
}

bool OpenProject(TronCall& call)
{
    const QString path = call.Text("path");
    const bool opened = ApiLoadProject(path);
    // The texts are for a user who has chosen the file himself, and may not name it.
    if (!opened && !CollectedMessages().contains(path))
        AddDeviceMessage(MessageKind::ProjectLoadError, path);
    return opened;
}

bool HaveDevicesAnswered(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project || !StartMark(*project) || project->IsMeasuring() || project->IsRemoteView() || !IsEditable(*project))
        return true;
    if (!call.start)
        call.start = std::make_shared<AwaitedStart>(*project);
    return call.start->IsReady();
}

/// Nobody is asked, so that a series of files goes on by itself.
bool PrepareStart(CProject& project)
{
    TakeStoredChanges(project); // they may name other scripts
    if (!Connected<ScriptHost>().PrepareScripts(project, false, MissingScripts::LeaveOut))
        return false;
    const bool prepared = TheDAManager().PrepareMeasurement(project, {}, true) == StartResult::Started;
    if (!prepared)
        CollectedMessages().clear(); // it has logged them
    return prepared;
}

bool StartProject(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    if (!project || !StartMark(*project) || project->IsMeasuring())
        return project != nullptr;
    if (call.start && call.start->IsGivenUp()) {
        CollectMessage(StoppedBeforeItMeasured);
        return false;
    }
    if (project->IsRemoteView())
        return Connected<RemoteCommands>().StartRemoteMeasurement(*project, false);
    if (!IsEditable(*project)) {
        if (project->run.condition.HasAny({ProjectState::ConfigurationOpen, ProjectState::ScreenEditorOpen}))
            CollectMessage(Format("Not started while it is being edited: %s", project->files.path.Get()));
        return false;
    }
    const ProjectUse use(*project);
    const DeviceTests* const tests = call.start ? &call.start->Tests() : nullptr;
    const bool started = PrepareStart(*project) && AddProject(*project, true, {}, tests) > StartResult::Refused;
    TheDAManager().UpdateRunningProjects();
    return started;
}

void RestartMeasurement(TronCall& call, CProject& project)
{
    constexpr int ClearWindows = 0x1;
    constexpr int NewTimeAxis = 0x2;
    if (!project.IsMeasuring() || project.IsRemoteView())
        return;
    if (call.Int("flags") & ClearWindows)
        project.run.jobs.Set(ProjectJob::DataChanged);
    if (call.Int("flags") & NewTimeAxis)
        project.run.jobs.Set(ProjectJob::NewDataFile);
    BeginRecording(project);
}

void StopRecording(TronCall&, CProject& project)
{
    if (project.IsMeasuring())
        StopProject(project, {.resetMath = true});
    else
        ApiRequestStop(project);
}

void RequestStop(TronCall&, CProject& project)
{
    ApiRequestStop(project);
}

bool StopAll(TronCall&)
{
    StopAllProjects(false, false);
    return true;
}

/// One that is being edited stays open, and false tells so.
bool Close(const std::shared_ptr<CProject>& project)
{
    if (project && HasUnsavedEdits(*project)) {
        CollectMessage(Format("Not closed while it is being edited: %s", project->files.path.Get()));
        return false;
    }
    if (project)
        CloseProject(*project);
    return true;
}

bool CloseNamedProject(TronCall& call)
{
    return Close(call.Project());
}

bool CloseAllProjects(TronCall&)
{
    bool all = true;
    for (const std::shared_ptr<CProject>& project : ProjectDocuments())
        all &= Close(project);
    return all;
}

void SetControlOptions(TronCall& call, CProject& project)
{
    const ProjectLock lock(project);
    SetAutomationFlags(project, Flags<ControlOption>::FromRaw(call.Int("options")));
}

bool SetRecordName(TronCall& call)
{
    const std::shared_ptr<CProject> project = call.Project();
    return !project || RequestAutoFileChange(*project, call.Text("name"));
}

void SelectDAF(TronCall& call, CProject& project)
{
    const std::vector<DAFInfo>& files = project.settings.dynamicAlarmFiles;
    const auto found = std::ranges::find_if(
        files, [&](const DAFInfo& file) { return file.name.startsWith(call.Text("name"), Qt::CaseInsensitive); });
    AlarmSettings& alarms = project.settings.alarms;
    const ProjectLock lock(project);
    alarms.useDynamicAlarmFile = found != files.end();
    if (alarms.useDynamicAlarmFile)
        alarms.dynamicAlarmFileIndex = static_cast<int>(found - files.begin());
    if (alarms.useDynamicAlarmFile && LoadDAF(project, alarms.dynamicAlarmFileIndex)) {
        InitDAFBuffers(project);
    } else {
        alarms.useDynamicAlarmFile = false;
        FreeDAFBuffers(project);
    }
}

bool SelectAndStartProject(TronCall& call)
{
    const WorkForOthers::Interruption forUser;
    const ManagedProjects startable = ManagerCommands().StartableProjects();
    QStringList names;
    for (const ManagedProject& entry : startable)
        names += entry.name;
    const int row = names.isEmpty() ? -1 : RunSelectionWindow(names, text::SelectProject, 0);
    if (const std::shared_ptr<CProject> project = row < 0 ? nullptr : FindProjectDocument(startable[row].guid)) {
        SetControlOptions(call, *project);
        if (TheDAManager().Start({.project = project.get()}) > StartResult::Refused)
            call.SetText("path", project->files.path);
    }
    return true;
}

void PrintTrend(TronCall& call, CProject& project)
{
    TrendPrintJob job;
    const QByteArray list = call.Bytes("channels");
    for (ByteReader reader(list); reader.Remaining() >= qsizetype{sizeof(std::int32_t)};) {
        const auto position = reader.Get<std::int32_t>();
        if (position >= 0 && position < project.channels.Count())
            job.channels.push_back(position + 1);
    }
    if (call.Int("hasFile"))
        job.dataFile = GetFileTitleAfterTilde(call.Text("file"), false);
    if (call.Int("hasDaf"))
        job.dafName = call.Text("daf");
    if (!job.channels.empty())
        Connected<PrintQueue>().QueueGraphicPrintJob(project, job);
}

constexpr TronMethod Methods[] = {
    {"GetProjectAlarmState", "project:s", "state:i", IfOpen<GetProjectAlarmState>},
    {"OpenProject", "path:s", "", OpenProject},
    {"StartProject", "project:s", "", StartProject, HaveDevicesAnswered},
    {"RestartMeasurement", "project:s flags:i", "", IfOpen<RestartMeasurement>},
    {"StopProject", "project:s", "", IfOpen<StopRecording>},
    {"RequestStop", "project:s", "", IfOpen<RequestStop>},
    {"StopAllProjects", "", "", StopAll},
    {"CloseProject", "project:s", "", CloseNamedProject},
    {"CloseAllProjects", "", "", CloseAllProjects},
    {"SetProjectOptions", "project:s options:i", "", IfOpen<SetControlOptions>},
    {"SetRecordName", "project:s name:s", "", SetRecordName},
    {"SelectDAF", "project:s name:s", "", IfOpen<SelectDAF>},
    {"SelectAndStartProject", "size:i options:i", "path:s", SelectAndStartProject},
    {"PrintTrend", "project:s channels:ay hasFile:i file:s hasDaf:i daf:s", "", IfOpen<PrintTrend>},
};

} // namespace

TronMethods TronProjectMethods()
{
    return Methods;
}
