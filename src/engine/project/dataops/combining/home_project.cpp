#include "engine/project/dataops/combining/home_project.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_files.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/alarms/alarm_backup_file.h"
#include "engine/project/alarms/alarm_files.h"
#include "engine/project/dataops/combining/leftovers.h"
#include "engine/project/dataops/combining/log_joining.h"
#include "engine/project/dataops/output_file.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/model/interfaces/measurement_control.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/recording/autofiles/series_order.h"
#include "engine/project/recording/format/data_file_edit.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/reading/block_reader.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/recording/repair/smart_repair.h"
#include "engine/project/saving/save_manager.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/messages/messages.h"
#include "engine/thermal/image_file.h"
#include "platform/code_page.h"
#include "platform/file_system.h"

namespace {

constexpr std::int64_t ComparedBytes = 65536;

std::shared_ptr<CProject> OpenHome(CProject& project, const QString& path)
{
    if (std::shared_ptr<CProject> loaded = FindLoadedProject(path); loaded && !loaded->edit.isWorkingCopy)
        return loaded;
    std::shared_ptr<CProject> home = CreateProject(OpenKind::Hidden);
    if (OpenProjectWithBackup(*home, path, {.flags = {ProjectOpenFlag::Quiet, ProjectOpenFlag::SkipAccessCheck}}) ==
        ProjectOpenResult::Opened)
        return home;
    if (!project.saving.homeLoadErrorReported.exchange(true))
        AddDeviceMessage(MessageKind::ProjectLoadError, path);
    return nullptr;
}

bool IsMeasuringOnServer(const QString& path)
{
    RemoteClient& client = Connected<RemoteClient>();
    const int connection = client.ProjectServerConnection();
    return connection != NoConnection &&
           client.ZClientIsProjectInUseOnServer(connection, path, true) == RemoteProjectUse::Measuring;
}

std::optional<Text> FindObjection(const CProject& project, const CProject& home)
{
    if (&home == &project || home.settings.guid != project.settings.home.guid)
        return text::WrongOriginalProject;
    if (home.IsMeasuring() || IsMeasuringOnServer(home.files.path) ||
        (!project.IsRemoteView() && IsRecordedElsewhere(home)))
        return text::AcquisitionInProgress;
    return std::nullopt;
}

/// Another format or other channels, chosen while there were no data in the alternative folder, would make one
/// unreadable file with the blocks at home.
bool FitsDataAtHome(const CProject& project, const CProject& home)
{
    const auto formatOf = [](const CProject& each) {
        const DataFormat& format = each.settings.format;
        return std::tuple(format.blockCrc, format.indexType);
    };
    return !home.HasRecordedData() || (formatOf(project) == formatOf(home) && CanReadBlocksOf(home, project));
}

bool CutOffBrokenWrite(CProject& project, CProject& home)
{
    std::optional<PendingWrite>& pending = project.saving.pendingWrite;
    if (pending && GetFileSize64(pending->path) > pending->length) {
        if (!SetFileLength(pending->path, pending->length))
            return false;
        RenewIndex(home, pending->path);
    }
    pending.reset();
    return true;
}

/// Goes on where an interrupted run has stopped. The append of a source that cannot be deleted is taken back.
bool MoveToEnd(const QString& target, const QString& source, bool showProgress = false)
{
    const std::int64_t length = GetFileSize64(target);
    if (!AppendWholeFile(target, source, showProgress, CountAppendedBytes(target, source)))
        return false;
    if (RemoveFile(source) == FILE_OK)
        return true;
    SetFileLength(target, length);
    return false;
}

enum class Placement {
    AtEnd,
    InPause,
    AlreadyThere, ///< a run was killed before it had deleted the source
};

/// When the home project has recorded since, the scans belong into its pause. Scans that are earlier only because the
/// clock was set back find no such pause, and go to the end.
Placement FindPlace(const CProject& home, const QString& target, const QString& source, std::int64_t& position)
{
    const DataFileTimes times = GetDataFileTimes(home, source);
    BlockReader blocks;
    if (times.blockCount == 0 || GetDataFileTimes(home, target).range.last <= times.range.last ||
        !blocks.Open(GetBlockFormat(home, target), target))
        return Placement::AtEnd;
    const auto timeOf = [&blocks](std::int64_t number) {
        const BlockBytes block = blocks.ValidBlock(number);
        return block.empty() ? 0 : DecodeBlockTime(blocks.Format().indexType, block).time;
    };
    const std::int64_t next = blocks.FindTime(times.range.first);
    position = blocks.Position(next);
    if (timeOf(next) > times.range.last)
        return Placement::InPause;
    const QByteArray head = OpenFileShared(source, OpenMode::Read).Read(ComparedBytes);
    QByteArray there(head.size(), '\0');
    OpenFileShared(target, OpenMode::Read).ReadAt(position, there.data(), there.size());
    return there == head && timeOf(next + times.blockCount - 1) == times.range.last ? Placement::AlreadyThere
                                                                                    : Placement::AtEnd;
}

/// Goes by the files on the disk: the list of automatic files may lack one. `arrived` gets the times of each file's
/// scans, also when a later file fails.
bool BringDataHome(CProject& project, CProject& home, std::vector<TimeRange>& arrived)
{
    if (!CutOffBrokenWrite(project, home))
        return false;
    for (const QString& file : ListFollowUpFiles(project.files.path)) {
        if (!HasExtension(file, {"dat"}))
            continue;
        const QString target = CounterpartOf(file, project.files.path, home.files.path);
        TheSaveManager().DeleteReplacedFile(target);
        const std::int64_t written = std::max(ModifiedTime(target), ModifiedTime(file));
        // A broken write is remembered only until the program ends.
        RepairTornEnd(home, target);
        const std::int64_t length = GetFileSize64(target);
        // On a drive that has gone again the file seems empty, and would be cut back to that.
        if (!FileExists(home.files.path))
            return false;
        arrived.push_back(GetDataFileTimes(project, file).range);
        std::int64_t position = 0;
        if (const Placement place = FindPlace(home, target, file, position); place != Placement::AtEnd) {
            if (place == Placement::InPause && InsertFileIntoFile(target, file, ErrorMode::Silent, position) != FILE_OK)
                return false;
            ForgetRecordedPositions(home);
            RenewIndex(home, target);
            if (RemoveFile(file) != FILE_OK)
                return false;
        } else if (!MoveToEnd(target, file, IsUserInterfaceThread())) {
            // Of a full disk nothing is left to cut off, but what an earlier outage has left may be brought first.
            if (GetFileSize64(target) != length)
                project.saving.pendingWrite = PendingWrite{.path = target, .length = length};
            return false;
        }
        TheSaveManager().NoteLength(target);
        RemoveFile(MakeDeviceDataFileName(file));
        RenewIndex(home, target);
        // The order of a numbered series may show only in these times.
        if (home.settings.autoFile.mode == AutoFileMode::Extended)
            platform::SetFileModifiedTime(ApplyPathSubstitutions(target), written);
    }
    // The file that is being written may have no scan yet.
    if (const QString online = project.files.onlineDataFile; !online.isEmpty())
        TheSaveManager().DeleteReplacedFile(CounterpartOf(online, project.files.path, home.files.path));
    return true;
}

void BringSideFilesHome(CProject& project, const CProject& home)
{
    for (const QString& file : GetAlarmFiles(project))
        MoveToEnd(ReplaceFileExtension(GetAlarmFileName(home), GetFileExtension(file)), file);

    // The next start is not to report the alarms anew that still stand. What is at home comes from a later run.
    const QString alarms = GetAlarmBackupPath(project);
    if (FileExists(alarms) && RenameFile(alarms, GetAlarmBackupPath(home)) != FILE_OK)
        RemoveFile(alarms);

    const AutomationSettings& automation = project.settings.automation;
    if (automation.flags.Has(AUTOMATION_EXPORT_EACH_SCAN) && !automation.autoExport.useFixedFile)
        MoveToEnd(ReplaceFileExtension(home.files.path, "csv"), GetExportFileName(project));

    const QString log = GetEventLogFileName(project);
    if (AppendEventLogFile(GetEventLogFileName(home), log))
        RemoveFile(log);
}

void BringBatchFileHome(const CProject& project, CProject& home)
{
    const BatchRestoreInfo& batch = project.settings.batchRestore;
    const QString file = ReplaceFileExtension(project.files.path, "baf");
    if (batch.batchFilePath.isEmpty() || !FileExists(file))
        return;
    if (Connected<BatchFiles>().CompleteRelocatedBatchFile(home, file, batch))
        RemoveFile(file);
    else
        ServiceMessageText(Format("%s: %s", text::CannotRecoverBatchFile, file));
}

/// False when there are none at home that they can follow.
bool BringImagesHome(const QString& target, const QString& file)
{
    return HasExtension(file, {"irdx"}) && FileExists(target) && MakeWayForImages(target) && MoveToEnd(target, file);
}

/// Deletes what can be made again. Anything else moves home where its name is free, or stays and is reported.
void ClearOutAlternativeProject(const QString& path, const QString& homePath)
{
    for (const QString& file : ListFollowUpFiles(path)) {
        const QString target = CounterpartOf(file, path, homePath);
        if (HasExtension(file, {"bak", "bak1", "idx", "afi", "rvy", "pwm"}))
            RemoveFile(file);
        else if (!BringImagesHome(target, file) && RenameFile(file, target) != FILE_OK)
            AddDeviceMessage(MessageKind::DiskWriteError, file);
    }
    RemoveFile(ReplaceFileExtension(path, ".radp"));
    RemoveFile(path);
}

/// What a server has recorded is certain to be found only there.
bool LetServerReturn(CProject& view, const QString& homePath)
{
    if (!Connected<RemoteClient>().ZClientSendMessage(
            view.remote.serverConnection, ZSERV_MSG_SET_PROJECT_PATH,
            {.projectGuid = view.settings.serverGuid, .text = ToStoredText(homePath)}))
        return false;
    TheAuditTrail().LogProjectAction(AuditAction::ProjectReturnedHome, &view);
    view.run.jobs.Set(ProjectJob::CloseProject);
    return true;
}

void SwitchBackToHome(CProject& project, const QString& homePath)
{
    const QString path = project.files.path;
    SetProjectPath(project, homePath);
    // The data at home are now the project's, whatever channels its file there still has.
    project.files.knownFileTime = GetProjectFileTime(homePath);
    // Only the folder and the title change: the automatic file that is being written stays the same.
    const QString online = project.files.onlineDataFile;
    if (online.isEmpty())
        MakeOnlineDataPath(project);
    else
        project.files.onlineDataFile = CounterpartOf(online, path, homePath);
    // What the end of the measurement exports and prints.
    if (const QString finished = project.autoFiles.lastFinishedFile; finished.startsWith(RemoveFileExtension(path)))
        project.autoFiles.lastFinishedFile = CounterpartOf(finished, path, homePath);
    MakeDataFileName(project);
    project.saving.inAlternativeFolder = false;
    project.settings.home.path = QString();
    MoveRecordingLock(project);
    // What is resumed after a crash must not be a project file that is gone.
    Connected<MeasurementControl>().UpdateRunningProjects(path);
    ClearOutAlternativeProject(path, homePath);
    // A measurement that was resumed in the alternative folder lacks the zero values.
    if (project.settings.zeroMeasurement.selected >= 0)
        ReadZeroMeasurement(project);
    // The settings may have changed while the project was away.
    project.run.jobs.Set({ProjectJob::RefreshTitles, ProjectJob::SaveProjectFile, ProjectJob::ReloadDAF});
}

} // namespace

bool CombineWithHomeProject(CProject& project, const QString& homePath, bool silent)
{
    if (!FileExists(homePath) || !OpenFileShared(homePath, OpenMode::Append))
        return false;
    const std::shared_ptr<CProject> home = OpenHome(project, homePath);
    if (!home)
        return false;
    if (const auto objection = FindObjection(project, *home)) {
        if (!silent)
            ServiceMessage(*objection);
        return false;
    }
    if (project.IsRemoteView())
        return LetServerReturn(project, homePath);
    if (!FitsDataAtHome(project, *home)) {
        if (!silent)
            ServiceMessage(text::ChannelsDiffer);
        else if (!project.saving.homeLoadErrorReported.exchange(true))
            ReportLeftovers({project.files.path});
        return false;
    }

    const BusySection busy;
    const ProjectUse use(project);
    std::vector<TimeRange> ranges;
    const bool arrived = BringDataHome(project, *home, ranges);
    if (arrived) {
        // No event may be written to the old place once its log has been taken.
        const std::scoped_lock lock(project.events.lock);
        BringSideFilesHome(project, *home);
        BringBatchFileHome(project, *home);
        SwitchBackToHome(project, homePath);
    }
    if (arrived && !silent)
        TheAuditTrail().LogProjectAction(AuditAction::ProjectReturnedHome, &project);
    home->run.serviceJobs.Set(ServiceJob::UpdateDataFileInfo);
    ForgetRecordedPositions(project);
    UpdateDataFileInfo(project, IsUserInterfaceThread());
    // Bars that were computed meanwhile lack what was at home.
    for (const TimeRange range : ranges)
        Connected<ResourceAnalyses>().InvalidateRADataPoints(project, range.first, range.last);
    // The stored list does not tell in which order the series has gone on.
    if (arrived && project.settings.autoFile.IsOn())
        project.run.serviceJobs.Set(ServiceJob::SaveAutoFileList);
    return arrived;
}
