#include "engine/project/saving/save_worker.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/log/step_trace.h"
#include "common/system/main_tick_rest.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_files.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/old_second_copy.h"
#include "engine/project/math/sample_window.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/format/data_file_index.h"
#include "engine/project/recording/repair/smart_repair.h"
#include "engine/project/saving/project_upkeep.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/settings/messages/messages.h"
#include "platform/drive.h"

#include <algorithm>
#include <cmath>
#include <set>

namespace {

constexpr int AttemptsPerPass = 100;
constexpr double RetrySeconds = 10;
constexpr double SilentRetrySeconds = 1;
constexpr double HomeCheckSeconds = 60;
constexpr double IdleCheckSeconds = 200;
constexpr double CopyMoveSeconds = 86400;
constexpr std::int64_t MostErrorLines = 20;

std::atomic<std::int64_t> errorLines = 0;

/// The numbers by which the log and the crash report name the parts of a pass.
enum class PassStep {
    AuditTest = 102,
    ClosedProjects = 104,
    Requests = 105,
    Projects = 140,
    Indexes = 141,
    Recovery = 142
};

/// A step that fails holds up neither the others nor the next pass.
template <class Work>
void RunStep(PassStep step, Work work)
{
    StepMarker() = static_cast<int>(step);
    try {
        work();
    } catch (...) {
        if (errorLines++ < MostErrorLines)
            WriteLogLine(Format("SaveThread error %d", step));
    }
}

/// The requests that stay queued in this pass. Each holds back the later ones of its kind for its file or project.
class WaitingRequests {
public:
    void Add(const QueuedSave& request)
    {
        m_files.emplace(request.kind, request.path);
        if (request.kind == SaveKind::DeleteFile)
            m_missingFolders.insert(GetFileDirectory(request.path));
        if (request.project)
            m_projects.emplace(request.kind, request.projectGuid);
    }
    bool HoldBack(const QueuedSave& request) const
    {
        if (request.kind == SaveKind::DeleteFile && request.flags.Has(SaveFlag::Rewrite))
            return m_missingFolders.contains(GetFileDirectory(request.path));
        return m_files.contains({request.kind, request.path}) ||
               (request.project && m_projects.contains({request.kind, request.projectGuid}));
    }

private:
    std::set<std::pair<SaveKind, QString>> m_files;
    std::set<std::pair<SaveKind, QUuid>> m_projects;
    std::set<QString> m_missingFolders; ///< Asking a drive that is away may take long.
};

QString AuditFile()
{
    return JoinPath(TheAuditTrail().Folder(), "audit");
}

std::shared_ptr<CProject> FindProject(const QUuid& guid)
{
    const auto projects = OpenProjects();
    const auto found = std::ranges::find(projects, guid, [](const auto& project) { return project->settings.guid; });
    return found != projects.end() ? *found : nullptr;
}

/// Another program that reaches its drive may go on with the project there. Nobody else writes second copies.
bool IsOwnDataFile(const QueuedSave& deletion)
{
    const auto project = FindProject(deletion.copyOf);
    const QString home = project ? project->settings.home.path.Get() : QString();
    return project && IsFollowUpFileOf(home.isEmpty() ? GetDataBasePath(*project) : home, deletion.path);
}

/// Whether the second copy's project file is there. A copy that began in an outage has a name of its own, and its drive
/// may be a new one.
bool HasProjectFile(const CProject& project, const QString& dataFile)
{
    const QString copy = GetAdditionalSaveName(project);
    return IsFollowUpFileOf(copy, dataFile) ? FileExists(copy) : CompleteEarlierSecondCopy(project, dataFile);
}

void RemoveImages(const QString& dataFile)
{
    for (const QString& image : ListIRImageFiles(dataFile))
        RemoveFile(image);
}

void RemoveImages(const QueuedSave& request)
{
    const IRImageFolder images(request.path);
    for (const QString& dataFile : QString::fromUtf8(request.data).split(u'/')) {
        for (const QString& image : images.FilesOf(dataFile))
            RemoveFile(image);
    }
}

/// Another run may have recorded into the file, or the user have restored it. A file that cannot be read counts as
/// later.
bool HoldsLaterScans(const CProject& project, const QString& path, const ReplacedFile& file)
{
    RepairTornEnd(project, path);
    const std::int64_t size = GetFileSize64(path);
    const DataFileTimes times = GetDataFileTimes(project, path);
    return times.blockCount == 0
               ? size > 0
               : times.range.last > file.lastScan + ScanTimeTolerance || (file.lastSize > 0 && size > file.lastSize);
}

bool IsHomeCheckDue(const CProject& project)
{
    return project.saving.inAlternativeFolder &&
           std::abs(GetLocalTimeSeconds() - project.saving.lastHomeCheck) > HomeCheckSeconds;
}

} // namespace

void SaveWorker::RunPass(const std::atomic<int>& waiting)
{
    RunStep(PassStep::AuditTest, [this] { RestoreAuditTrail(); });
    RunStep(PassStep::ClosedProjects, [this] { DropRequestsOfClosedProjects(); });
    RunStep(PassStep::Requests, [&] { WriteRequests(waiting); });
    RunStep(PassStep::Indexes, [this] { m_writer.RebuildIndexes(); });
    RunStep(PassStep::Projects, [this] { TendWrittenProjects(); });
    RunStep(PassStep::Projects, [this] { CompleteLateCopies(); });
    if (GetPerformanceSeconds() - m_lastReturn >= RetrySeconds)
        RunStep(PassStep::Recovery, [this] { BringFilesHome(); });
    if (const double now = GetPerformanceSeconds(); !m_lastIdleCheck || now - *m_lastIdleCheck >= IdleCheckSeconds) {
        m_lastIdleCheck = now;
        if (m_serves({}))
            RunStep(PassStep::Recovery, [] { Connected<BatchFiles>().RecoverBatchFile(); });
        RunStep(PassStep::Recovery, [this] { ReturnIdleProjects(); });
    }
}

void SaveWorker::Resume()
{
    if (m_serves(AuditFile()))
        m_alternative.ResumeAuditFallback();
}

void SaveWorker::RestoreAuditTrail()
{
    if (m_alternative.IsAuditFallback() && m_serves(AuditFile()))
        m_alternative.RestoreAuditTrail();
}

void SaveWorker::TakeIn(SaveQueue& incoming)
{
    for (; !incoming.empty(); ++m_progress)
        TakeInRequest(m_queue, incoming);
}

void SaveWorker::DropRequestsOfClosedProjects()
{
    // Lines of text need no project, and go on like those for any other file.
    for (QueuedSave& request : m_queue) {
        if (request.owner.expired() &&
            (request.kind == SaveKind::ProjectAlarms || request.kind == SaveKind::ExportData))
            request.project = nullptr;
    }
    QSet<QString> paths;
    QSet<QString> dataFiles;
    const std::size_t dropped = m_queue.remove_if([&](const QueuedSave& request) {
        const bool closed = request.project && request.owner.expired();
        if (closed)
            paths.insert(request.path);
        if (closed && request.IsProjectData())
            dataFiles.insert(request.path);
        return closed;
    });
    m_progress += dropped;
    m_lostCount += dropped;
    for (const QString& path : paths)
        WriteLogLine(Format("SaveThread: the project was closed before %s was written", path));
    for (const QString& path : dataFiles)
        AddDeviceMessage(MessageKind::ProjectDataWriteError, path);
}

/// Only attempts count towards the limit, so that many waiting requests cannot starve those behind them.
void SaveWorker::WriteRequests(const std::atomic<int>& waiting)
{
    WaitingRequests kept;
    int attempts = 0;
    bool hasDone = false; // Some requests are tried in vain at every pass.
    const auto mayGoOn = [&] { return attempts < AttemptsPerPass && (!hasDone || waiting == 0); };
    for (auto request = m_queue.begin(); request != m_queue.end() && mayGoOn();) {
        const auto project = request->owner.lock();
        Outcome outcome = Outcome::Kept;
        if (!kept.HoldBack(*request) && IsDue(*request, project.get())) {
            attempts += request->kind != SaveKind::DeleteFile;
            outcome = Attempt(*request, project.get());
        }
        if (outcome == Outcome::QueueChanged)
            return;
        if (outcome == Outcome::Kept) {
            kept.Add(*request++);
        } else {
            request = m_queue.erase(request);
            ++m_progress;
            hasDone = true;
        }
    }
}

bool SaveWorker::IsDue(const QueuedSave& request, const CProject* project) const
{
    if (request.project && (!project || project->saving.underMaintenance))
        return false;
    // To look at a silent drive again costs nothing, and who copies or changes the data of a stopped project waits only
    // for a moment.
    const double pause = request.hasMetSilence && request.IsProjectData() ? SilentRetrySeconds : RetrySeconds;
    return request.errorCount == 0 || request.giveUp || m_shuttingDown || (project && project->saving.retryAtOnce) ||
           GetPerformanceSeconds() - request.lastErrorTime > pause;
}

SaveWorker::Outcome SaveWorker::Attempt(QueuedSave& request, CProject* project)
{
    if (request.kind == SaveKind::DeleteFile)
        return Delete(request);
    if (request.kind == SaveKind::DeleteImages) {
        RemoveImages(request);
        return Outcome::Done;
    }
    if (project)
        FollowProject(request, *project);
    const platform::DriveWork work;
    if (IsDriveSilent(m_alternative.TargetOf(request)))
        return HandleFailure(request, project, WriteResult::Silent);
    if (request.kind == SaveKind::SecondCopy) {
        DeleteReplaced(request.path, false);
        MakeWayForCopy(request.path, request.copyOf);
    } else {
        DeleteBeforeWriting(request.path);
    }
    // The project remembers a broken attempt also when its request has been dropped or has moved on.
    const bool isDataAtHome = request.IsProjectData() && !project->saving.inAlternativeFolder;
    if (isDataAtHome)
        request.tornWrite = project->saving.pendingWrite;
    const WriteResult result = m_writer.Write(request, m_alternative.TargetOf(request));
    if (isDataAtHome)
        project->saving.pendingWrite = request.tornWrite;
    if (result != WriteResult::Written)
        return HandleFailure(request, project, work.HasMetSilence() ? WriteResult::Silent : result);
    if (m_writer.HasBegunAnew())
        m_pending.NoteMissingValues(project ? request.projectGuid : request.copyOf);
    // Whatever happens now, the data must not be written again.
    Guarded("SaveThread", [&] { NoteSuccess(request, project); });
    return Outcome::Done;
}

SaveWorker::Outcome SaveWorker::Delete(QueuedSave& request)
{
    if (!m_shuttingDown && !request.flags.Has(SaveFlag::Rewrite) && IsDriveSilent(request.path))
        return Outcome::Kept;
    const bool isFirstAttempt = request.errorCount++ == 0;
    if (const QString target = m_alternative.TargetOf(request); isFirstAttempt && target != request.path)
        RemoveFile(target);
    // A file that is being replaced may be on a drive that is away, and would come back with it.
    const bool isAway = request.flags.Has(SaveFlag::Rewrite) && IsAway(GetFileDirectory(request.path));
    if (isAway && isFirstAttempt && IsOwnDataFile(request)) {
        request.awaySince = GetLocalTimeSeconds();
        request.lastSize = m_lengths.Of(request.path);
    }
    const std::optional<TimeValue> lastScan = request.lastScan ? request.lastScan : request.awaySince;
    const auto project = lastScan ? FindProject(request.copyOf) : nullptr;
    const ReplacedFile file{request.copyOf, lastScan.value_or(GetLocalTimeSeconds()), request.lastSize};
    if (isAway || (lastScan && !project)) {
        m_replaced.Add(request.path, file);
        return isAway && !m_shuttingDown ? Outcome::Kept : Outcome::Done;
    }
    if (!project || !HoldsLaterScans(*project, request.path, file)) {
        RemoveFile(request.path);
        m_writer.ForgetRemains(request.path);
        if (request.lastScan)
            RemoveImages(request.path);
    }
    m_replaced.Remove(request.path);
    return Outcome::Done;
}

void SaveWorker::DeleteReplaced(const QString& path, bool withImages)
{
    if (DeleteBeforeWriting(path))
        return;
    const std::optional<ReplacedFile> replaced = m_replaced.Find(path);
    const auto project = replaced ? FindProject(replaced->project) : nullptr;
    if (!project || IsAway(GetFileDirectory(path)))
        return;
    if (!HoldsLaterScans(*project, path, *replaced)) {
        RemoveFile(path);
        RemoveFile(MakeDeviceDataFileName(path));
        m_writer.ForgetRemains(path);
        if (withImages)
            RemoveImages(path);
    }
    // If the drive has gone again, the file still has to be deleted.
    if (!IsAway(GetFileDirectory(path)))
        m_replaced.Remove(path);
}

/// The drive may have brought an old copy. No block could be read behind its torn end, nor behind blocks of other
/// channels.
void SaveWorker::MakeWayForCopy(const QString& path, const QUuid& owner)
{
    // The next drive that comes may have an old copy, too. That which has made way on the drive before is not there.
    if (const auto last = m_copiesMoved.find(path);
        last != m_copiesMoved.end() && !(FileExists(path) && FileExists(last->second.keptFile)))
        m_copiesMoved.erase(last);
    const auto project = FindProject(m_writer.TakeChangedCopy(path, owner));
    // If another program records there too, the copy would have to make way with each block.
    const auto last = m_copiesMoved.find(path);
    if (!project || (last != m_copiesMoved.end() && GetPerformanceSeconds() - last->second.time < CopyMoveSeconds))
        return;
    if (const std::optional<QString> keptFile = KeepOldSecondCopyApart(*project)) {
        m_copiesMoved[path] = {*keptFile, GetPerformanceSeconds()};
        m_pending.NoteMissingValues(project->settings.guid);
        project->run.serviceJobs.Set(ServiceJob::SaveAndAnnounce); // and with it the copy's project file
        WakeMainTick();
    } else {
        RepairTornEnd(*project, path);
    }
}

/// The drive may have come back since this pass has looked for it. False when no deletion was asked for.
bool SaveWorker::DeleteBeforeWriting(const QString& path)
{
    const auto deletion = std::ranges::find_if(
        m_queue, [&](const QueuedSave& queued) { return queued.kind == SaveKind::DeleteFile && queued.path == path; });
    if (deletion == m_queue.end())
        return false;
    if (Delete(*deletion) == Outcome::Done) {
        m_queue.erase(deletion);
        ++m_progress;
    }
    return true;
}

/// Without its project file nobody could open the copy.
void SaveWorker::CompleteBegunCopy(const QString& dataFile, const QUuid& owner)
{
    const auto project = FindProject(owner);
    if (!project || HasProjectFile(*project, dataFile))
        return;
    m_copiesToComplete[dataFile] = owner;
    m_lastCompletion = GetPerformanceSeconds();
    project->run.serviceJobs.Set(ServiceJob::SaveAndAnnounce);
    WakeMainTick();
}

/// The project may have gone to the alternative folder, or got another second copy, before it could be stored.
void SaveWorker::CompleteLateCopies()
{
    const double now = GetPerformanceSeconds();
    if (m_copiesToComplete.empty() || now - m_lastCompletion < RetrySeconds)
        return;
    m_lastCompletion = now;
    std::erase_if(m_copiesToComplete, [](const auto& begun) {
        const auto project = FindProject(begun.second);
        return !project || (!IsDriveSilent(begun.first) && CompleteEarlierSecondCopy(*project, begun.first));
    });
}

void SaveWorker::NoteSuccess(const QueuedSave& request, CProject* project)
{
    const bool isInPlace = m_alternative.TargetOf(request) == request.path; // else its own drive is still silent
    if (isInPlace)
        ClearWriteError(request.path);
    if (project) {
        WatchFreeSpace(*project, request);
        CheckFileSizeTrigger(*project);
    }
    if (request.IsProjectData()) {
        m_replaced.Remove(request.path);
        project->saving.writeError = WriteErrorState::None;
        m_writtenProjects[project] = {request.owner, request.lastScanTime};
        ListWrittenFile(*project, request.path, request.lastScanTime);
    } else if (request.kind == SaveKind::AuditTrail) {
        m_auditErrorReported &= m_alternative.IsAuditFallback();
    } else {
        m_alternative.NoteWritten(request);
        if (request.kind == SaveKind::SecondCopy && isInPlace && m_writer.HasBegunFile())
            CompleteBegunCopy(request.path, request.copyOf);
        BringFilesHome();
    }
}

/// Brings back what was saved in the alternative folder, also when nothing more is written to its own drive.
void SaveWorker::BringFilesHome()
{
    m_lastReturn = GetPerformanceSeconds();
    const auto isReady = [this](const QString& homePath) {
        if (!m_serves(homePath) || IsDriveSilent(homePath) || HasUnmountedDrive(GetFileDirectory(homePath)))
            return false;
        DeleteReplaced(homePath, false);
        MakeWayForCopy(homePath);
        return m_writer.CutOffRemains(homePath);
    };
    const auto restored = m_alternative.RestoreBackupSaves(isReady);
    if (!restored)
        return;
    m_failedPaths.remove(restored->homePath.toCaseFolded());
    // The second copy has grown by what was brought.
    if (const QUuid owner = m_writer.TakeChangedCopy(restored->homePath); !owner.isNull())
        CompleteBegunCopy(restored->homePath, owner);
    if (restored->indexed) {
        RemoveFile(MakeDeviceDataFileName(restored->replacementPath));
        m_writer.InvalidateIndex(restored->homePath);
    }
}

void SaveWorker::ClearWriteError(const QString& path)
{
    if (!m_failedPaths.isEmpty() && m_failedPaths.remove(path.toCaseFolded()))
        AddDeviceMessage(MessageKind::WritingSuccessful, path);
}

/// A deletion that still waits would hit the files that the project's return brings.
bool SaveWorker::AwaitsDeletionAtHome(const CProject& project) const
{
    const QString folder = GetFileDirectory(project.settings.home.path);
    return std::ranges::any_of(m_queue, [&](const QueuedSave& request) {
        return request.kind == SaveKind::DeleteFile && GetFileDirectory(request.path) == folder;
    });
}

void SaveWorker::TendWrittenProjects()
{
    for (const auto& [key, written] : std::exchange(m_writtenProjects, {})) {
        const auto project = written.project.lock();
        if (!project)
            continue;
        if (project->saving.underMaintenance || !NoteDataWritten(*project, written.lastScanTime))
            m_writtenProjects[key] = written;
        else if (IsHomeCheckDue(*project) && !AwaitsDeletionAtHome(*project) &&
                 !m_pending.Has(project->settings.guid, SaveKind::ProjectData))
            ReturnProjectHome(*project);
    }
}

void SaveWorker::ReturnIdleProjects()
{
    for (const auto& project : ProjectDocuments()) {
        if (project->saving.inAlternativeFolder && m_serves(project->settings.home.path) &&
            !AwaitsDeletionAtHome(*project) && !project->saving.underMaintenance &&
            !project->run.state.Has(RunState::Paused) &&
            std::ranges::count(m_queue, project.get(), &QueuedSave::project) == 0)
            ReturnProjectHome(*project);
    }
}
