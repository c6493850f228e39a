#include "engine/project/runtime/project_jobs.h"

#include "common/busy.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/painted_waits.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/hooks/script_host.h"
#include "engine/project/dataops/gaps/gap_import.h"
#include "engine/project/dataops/gaps/gap_projects.h"
#include "engine/project/events/channel_event_edit.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/online_recovery.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/relocation.h"
#include "engine/project/lifecycle/kept_backlog.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/status_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/gap_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/model/state/view_state.h"
#include "engine/project/queues/script_queue.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/device_updates.h"
#include "engine/project/runtime/scheduled_jobs.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/messages/messages.h"
#include "engine/settings/startup/startup_settings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <utility>

namespace {

constexpr double BlinkSeconds = 1;
constexpr double GapProjectRestSeconds = 15;
constexpr double LongGapRestSeconds = 3600;
constexpr double GapImportPauseSeconds = 10;

struct HintJob {
    ProjectJob job;
    ProjectViewHint hint;
};

/// In the order in which the windows get them.
constexpr std::array LiveViewJobs = {
    HintJob{ProjectJob::DataChanged, ProjectViewHint::DataChanged},
    HintJob{ProjectJob::RestartOnline, ProjectViewHint::RestartOnline},
    HintJob{ProjectJob::NewValues, ProjectViewHint::NewValues},
    HintJob{ProjectJob::RefreshTitles, ProjectViewHint::TitleChanged},
    HintJob{ProjectJob::AlarmBandsChanged, ProjectViewHint::AlarmBandsChanged},
    HintJob{ProjectJob::NewDataFile, ProjectViewHint::NewDataFile},
    HintJob{ProjectJob::MeasurementStarted, ProjectViewHint::MeasurementStarted},
};

/// Gives the jobs that it has done.
Flags<ProjectJob> UpdateViews(CProject& project)
{
    Flags<ProjectJob> taken;
    for (const HintJob& each : LiveViewJobs)
        taken.Assign(each.job, project.run.jobs.Take(each.job));

    auto& views = Connected<ProjectViews>();
    if (taken.Has(ProjectJob::RefreshTitles))
        views.RefreshTitles(project);
    for (const HintJob& each : LiveViewJobs) {
        if (taken.Has(each.job))
            views.UpdateLiveViews(project, each.hint);
    }
    if (project.run.serviceJobs.Take(ServiceJob::RecordingStopped))
        views.UpdateLiveViews(project, ProjectViewHint::RecordingStopped);
    if (project.run.jobs.Take(ProjectJob::SettingsChanged))
        views.UpdateAllViews(project, ProjectViewHint::SettingsChanged);
    if (project.run.jobs.Take(ProjectJob::RightsChanged))
        views.UpdateAllViews(project, ProjectViewHint::RightsChanged);
    return taken;
}

void RefreshStatusWindow(CProject& project, bool forced, TimeValue now)
{
    ViewState& views = project.views;
    if (!forced && !(views.blinkRequested && std::fabs(now - views.lastStatusRefresh) >= BlinkSeconds))
        return;
    views.lastStatusRefresh = now;
    Connected<StatusWindow>().UpdateStatusWindowAlarms(project, forced);
}

void ServeStartAndStop(CProject& project)
{
    auto& batches = Connected<BatchSession>();
    if (project.run.requests.Take(ScanRequest::ExternalStart)) {
        project.run.state.Set(RunState::ExternalStartPassed);
        if (!project.batch.linked) {
            Connected<MeasurementControl>().BeginRecording(project);
            Connected<MeasurementControl>().UpdateRunningProjects();
        } else if (batches.IsLoaded()) {
            batches.StartBatch(project.batch.unitIndex, BatchTrigger::Automatic);
        }
        project.run.jobs.Set(ProjectJob::RefreshTitles);
    }

    // The request is taken first, since stopping serves the project's jobs again.
    if (!project.run.state.Take(RunState::StopRequested))
        return;
    if (project.batch.linked && batches.IsLoaded())
        batches.StopBatch(project.batch.unitIndex, BatchTrigger::Automatic);
    else
        Connected<MeasurementControl>().RemoveProject(project, true);
}

void FinishMeasurement(CProject& project)
{
    project.run.condition.Set(ProjectState::MeasurementEnded);
    if (project.IsRemoteView())
        Connected<RemoteClient>().ZClientStopProjectSurveillance(project);
    project.run.jobs.Set(ProjectJob::RefreshTitles);

    const bool isServiceClient = IsServiceClient();
    if (isServiceClient)
        Connected<StatusWindow>().EndStatusBarLinks(project);
    else
        Connected<StatusWindow>().ResetStatusWindowItems(project);
    if (!isServiceClient && !IsServiceMode())
        BeepDefault();
    Connected<ScriptHost>().CallScriptEvent(project, ScriptEvent::StopMeasurement, {.waitForScripts = true});
}

/// Until then a batch file would lack the last scans, or could not be written either.
bool AwaitsDisk(const CProject& project)
{
    return TheSaveManager().HasPendingSave(project, SaveKind::ProjectData) ||
           (project.IsMeasuring() && project.saving.writeError != WriteErrorState::None);
}

/// At a batch folder that is late, away or full.
struct FolderLook {
    double time = 0;
    bool isFull = false; ///< A file did not fit.
    bool isTold = false;
};

using LastLooks = std::map<std::weak_ptr<const CProject>, FolderLook, std::owner_less<>>;

LastLooks& LooksAtBatchFolders()
{
    static LastLooks looks;
    std::erase_if(looks, [](const auto& look) { return look.first.expired(); });
    return looks;
}

bool HasRoomFor(const QString& dataFile, QString folder)
{
    constexpr double RoomBesideData = 1'000'000; // for the project's file, its alarms and its events
    double bytes = RoomBesideData + static_cast<double>(GetFileSize64(dataFile));
    for (const QString& images : ListIRImageFiles(dataFile))
        bytes += static_cast<double>(GetFileSize64(images));
    if (const qsizetype placeholder = folder.indexOf(u'$'); placeholder >= 0)
        folder = GetFileDirectory(folder.left(placeholder));
    return !IsDirectory(folder) || GetFreeDiskSpace(folder) >= bytes;
}

bool AwaitsBatchFolder(const CProject& project, const QString& dataFile)
{
    constexpr double LookSeconds = 2;
    LastLooks& looks = LooksAtBatchFolders();
    const auto last = looks.find(project.weak_from_this());
    FolderLook look = last != looks.end() ? last->second : FolderLook();
    const double now = GetPerformanceSeconds();
    if (last != looks.end() && now - look.time < LookSeconds)
        return true;
    look.time = now;
    const ElectronicRecords& records = project.settings.electronicRecords;
    const std::array places{records.destinationFolder, records.database};
    // A drive that only needs a moment, as after its sleep, is no error.
    const bool isLate = std::ranges::any_of(places, [](const QString& place) { return IsDriveLate(place); });
    const auto away = isLate ? places.end() : std::ranges::find_if(places, [](const QString& place) {
        return IsDriveSilent(place) || IsDriveAway(place);
    });
    if (away != places.end() && !std::exchange(look.isTold, true))
        AddDeviceMessage(MessageKind::BatchFileError, *away);
    // Whether a file fits is only known once that was tried.
    if (isLate || away != places.end() || (look.isFull && !HasRoomFor(dataFile, records.destinationFolder))) {
        looks[project.weak_from_this()] = look;
        return true;
    }
    looks.erase(project.weak_from_this());
    return false;
}

/// The next run is to make them if this one ends before their data are within reach, and none that is `made` again.
void NoteWaitingRecords(CProject& project, bool made)
{
    static std::map<std::weak_ptr<const CProject>, std::size_t, std::owner_less<>> notedCounts;
    std::unique_lock lock(AutoFileListLock());
    const std::size_t count = project.autoFiles.pendingRecords.size();
    std::erase_if(notedCounts, [](const auto& entry) { return entry.first.expired(); });
    if (std::exchange(notedCounts[project.weak_from_this()], count) == count && !made)
        return;
    lock.unlock();
    KeepBacklog(project);
    if (project.IsMeasuring())
        SaveOnlineRecoveryParameters(project);
}

void MakeNextElectronicRecord(CProject& project)
{
    AutoFileState& files = project.autoFiles;
    std::unique_lock lock(AutoFileListLock(), std::try_to_lock);
    if (!lock || files.makingRecord || files.pendingRecords.empty() || !TheScriptQueue().AwaitsOnlyScanScripts())
        return;
    const AutoEresFileInfo record = files.pendingRecords.front();
    lock.unlock();
    const QString dataFile = MakeSubDataFileName(GetDataBasePath(project), record.name);
    if (record.options == 0) {
        // In the alternative saving folder a batch file would get no data.
        const bool isRelocated = project.saving.inAlternativeFolder;
        if (!isRelocated && AwaitsDisk(project))
            return; // The drive at home may not answer.
        if (isRelocated || AwaitsBatchFolder(project, dataFile))
            return NoteWaitingRecords(project, false);
    }
    if (!lock.try_lock())
        return;
    files.pendingRecords.erase(files.pendingRecords.begin());
    lock.unlock();

    files.makingRecord = true;
    // The file may be deleted once it is filed.
    Guarded("CProject::QueueWaitingPrintouts", [&] { QueueWaitingPrintouts(project); });
    bool made = false;
    Guarded("CProject::MakeEresFile",
            [&] { made = Connected<BatchFiles>().MakeEresFile(project, record.name, record.options != 0); });
    files.makingRecord = false;
    if (!made && record.options == 0 && FileExists(dataFile) &&
        !HasRoomFor(dataFile, project.settings.electronicRecords.destinationFolder)) {
        LooksAtBatchFolders()[project.weak_from_this()] = {GetPerformanceSeconds(), true, true};
        lock.lock();
        files.pendingRecords.insert(files.pendingRecords.begin(), record);
        lock.unlock();
    }
    NoteWaitingRecords(project, true);
}

/// The pause between two imports holds for the whole program.
QString TakeTurnForGapImport(CProject& project, TimeValue now)
{
    const std::scoped_lock lock(GapListLock());
    const std::vector<GapProjectInfo>& announced = project.gaps.announced;
    const auto due = std::ranges::find_if(announced, [now](const GapProjectInfo& each) {
        const double rested = now - each.announceTime;
        return rested >= GapProjectRestSeconds || rested < -LongGapRestSeconds; // The clock was set back.
    });
    if (due == announced.end())
        return {};
    for (const std::shared_ptr<CProject>& each : OpenProjects()) {
        if (std::fabs(now - each->gaps.lastImportTime) <= GapImportPauseSeconds)
            return {};
    }
    project.gaps.lastImportTime = now;
    return due->path;
}

/// Behind those that wait, so that it holds up none of them. A device that the project does not know is not reported
/// at every attempt.
void PostponeGapProject(CProject& project, const QString& path, GapImportResult result)
{
    const std::scoped_lock lock(GapListLock());
    std::vector<GapProjectInfo>& announced = project.gaps.announced;
    const auto entry = std::ranges::find(announced, path, &GapProjectInfo::path);
    if (entry == announced.end())
        return;
    const bool waitsLonger = result == GapImportResult::Refused || result == GapImportResult::Done;
    entry->announceTime = GetLocalTimeSeconds() + (waitsLonger ? LongGapRestSeconds : 0);
    std::rotate(entry, entry + 1, announced.end());
}

/// True when no project waits for that gap project any more.
bool StrikeOffGapProject(CProject& project, const QString& path)
{
    const bool isLast = EndGapImport(project, path);
    const std::scoped_lock lock(GapListLock());
    const auto findEntry = [&](CProject& each) {
        return std::ranges::find(each.gaps.announced, path, &GapProjectInfo::path);
    };
    if (const auto entry = findEntry(project); entry != project.gaps.announced.end())
        project.gaps.announced.erase(entry);
    return isLast && std::ranges::all_of(OpenProjects(), [&](const std::shared_ptr<CProject>& each) {
               return findEntry(*each) == each->gaps.announced.end();
           });
}

void ImportNextGapProject(CProject& project, TimeValue now)
{
    const QString path = TakeTurnForGapImport(project, now);
    if (path.isEmpty())
        return;
    // Data that can never be imported must not hold up the next entries, but their files stay. In the alternative
    // folder, what was recorded at home is still to be filled.
    const bool isAway = project.saving.inAlternativeFolder;
    const GapImportResult result = ImportGapData(project, path);
    if ((result != GapImportResult::Done || isAway) && result != GapImportResult::Unreadable)
        return PostponeGapProject(project, path, result);
    if (!StrikeOffGapProject(project, path) || result != GapImportResult::Done)
        return;
    if (IsMasterControlOn() || Startup()->options.Has(ProgramOption::KeepGapProjects))
        return;
    RemoveFollowUpFiles(path);
    RemoveFile(path);
}

/// The server has started the project of a remote view again.
void ResumeSurveillance(CProject& project)
{
    if (!project.IsRemoteView() || project.run.serviceJobs.Has(ServiceJob::KeepSurveillanceOff))
        return;
    const ProjectSettings& settings = project.settings;
    auto& client = Connected<RemoteClient>();
    if (!client.ZClientTakeMessage(settings.serverGuid.isNull() ? settings.guid : settings.serverGuid,
                                   ZCLIENT_MSG_FILE_RESULT))
        return;
    project.remote.runsOnServer = true;
    client.ZClientStartProjectSurveillance(project);
    UpdateDataFileInfo(project);
}

} // namespace

bool HasJobsForMainTick(const CProject& project)
{
    using enum ProjectJob;
    // Not `NewValues`: only a service's tick rests, and it has no windows that follow each scan.
    constexpr Flags<ProjectJob> Jobs{DataChanged,       NewDataFile,     RefreshTitles,       MeasurementEnded,
                                     AlarmBandsChanged, SaveProjectFile, RestartOnline,       ReloadDAF,
                                     EventLogChanged,   CloseProject,    SendLimitsToDevices, MeasurementStarted,
                                     SettingsChanged,   RightsChanged};
    constexpr Flags<ServiceJob> ServiceJobs{ServiceJob::RecordingStopped,  ServiceJob::UpdateDataFileInfo,
                                            ServiceJob::SaveAndAnnounce,   ServiceJob::RecordedDataChanged,
                                            ServiceJob::ReadChannelEvents, ServiceJob::SaveAutoFileList};
    const ProjectRunState& run = project.run;
    return run.jobs.HasAny(Jobs) || run.serviceJobs.HasAny(ServiceJobs) || run.state.Has(RunState::StopRequested) ||
           run.requests.Has(ScanRequest::ExternalStart);
}

void ProcessFileFlags(CProject& project)
{
    const std::shared_ptr<CProject> keepAlive = project.shared_from_this();
    auto& jobs = project.run.jobs;
    auto& serviceJobs = project.run.serviceJobs;
    auto& views = Connected<ProjectViews>();
    const TimeValue now = GetLocalTimeSeconds();
    // Nobody else waits until a silent drive is given up. One look serves all jobs, or a stop could overtake its start.
    std::optional<bool> isLate;
    const auto mayUseDrive = [&] {
        if (!isLate)
            isLate = IsDriveLate(project.files.path);
        return !*isLate;
    };

    if (jobs.Has(ProjectJob::SaveProjectFile) && mayUseDrive() && jobs.Take(ProjectJob::SaveProjectFile)) {
        SaveProjectFile(project);
        if (project.saving.inAlternativeFolder && project.IsMeasuring())
            Connected<MeasurementControl>().UpdateRunningProjects(); // it can be resumed from there now
    }
    if (serviceJobs.Has(ServiceJob::UpdateDataFileInfo) && mayUseDrive() && !IsDriveSilent(project.files.path) &&
        serviceJobs.Take(ServiceJob::UpdateDataFileInfo)) {
        const PaintedWaits waits;
        UpdateDataFileInfo(project, true);
    }
    const Flags<ProjectJob> viewJobs = UpdateViews(project);
    if (serviceJobs.Take(ServiceJob::SaveAndAnnounce))
        ChangeProjectPath(project, {}, PathChange::AnnounceConfiguration);
    constexpr Flags<ProjectJob> ScreenJobs{ProjectJob::DataChanged, ProjectJob::NewValues,
                                           ProjectJob::AlarmBandsChanged};
    RefreshStatusWindow(project, viewJobs.HasAny(ScreenJobs), now);
    if (jobs.Take(ProjectJob::EventLogChanged))
        views.UpdateAllViews(project, ProjectViewHint::EventLogChanged);
    if (serviceJobs.Take(ServiceJob::RecordedDataChanged))
        views.UpdateAllViews(project, ProjectViewHint::RecordedDataChanged);
    if (serviceJobs.Take(ServiceJob::ReadChannelEvents))
        ReadChannelEvents(project);
    AddWaitingEvents(project);

    if ((project.run.requests.Has(ScanRequest::ExternalStart) || project.run.state.Has(RunState::StopRequested)) &&
        mayUseDrive())
        ServeStartAndStop(project);
    if (jobs.Take(ProjectJob::MeasurementEnded))
        FinishMeasurement(project);
    if (jobs.Take(ProjectJob::SendLimitsToDevices))
        SendVariableLimitsToDevices(project);

    RepaintNextView(project);
    MakeNextElectronicRecord(project);
    ImportNextGapProject(project, now);
    if (project.HasRecordedData())
        Connected<ResourceAnalyses>().RunResourceAnalysisTimer(project);
    ResumeSurveillance(project);
    if (serviceJobs.Has(ServiceJob::SaveAutoFileList) && mayUseDrive() &&
        serviceJobs.Take(ServiceJob::SaveAutoFileList))
        DoLongWork("Saving data...", BusyFlag::NoCancel, [&](const WorkReport&) { SaveAFInfo(project); });
    Connected<RemoteServer>().SendAlarmSettingChanges(project);
    if (project.document.useCount == 0)
        project.views.retiredChannels.clear();
    if (jobs.Take(ProjectJob::CloseProject))
        CloseProject(project);
}

void RunJobOnAllProjects(Flags<ProjectJob> jobs)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        project->run.jobs.Set(jobs);
        ProcessFileFlags(*project);
    }
}

void RunProjectTick()
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        Guarded("CProject::ProcessFileFlags", [&] { ProcessFileFlags(*project); });
        Guarded("CProject::RunScheduledJobs", [&] { RunScheduledJobs(*project); });
    }
    Guarded("FollowSentRows", FollowSentRows);
}
