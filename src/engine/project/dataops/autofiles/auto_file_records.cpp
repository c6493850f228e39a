#include "engine/project/dataops/autofiles/auto_file_records.h"

#include "common/busy.h"
#include "common/connector.h"
#include "common/files/file_listing.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/log/guarded.h"
#include "common/texts.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/dataops/autofiles/auto_file_choice.h"
#include "engine/project/dataops/copying/companion_files.h"
#include "engine/project/dataops/copying/image_copy.h"
#include "engine/project/dataops/copying/range_copy.h"
#include "engine/project/dataops/copying/target_choice.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/dataops/deleting/data_archive.h"
#include "engine/project/dataops/file_parts.h"
#include "engine/project/dataops/project_files.h"
#include "engine/project/dataops/texts.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/interfaces/project_explorer.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/recording/reading/checkpoints.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/thermal/image_file_names.h"

#include <QHash>

#include <algorithm>

namespace {

constexpr std::size_t RecordsWorthProgress = 20;

/// A network folder does not show a server's lock, nor does its view know the present file. That was written last, by a
/// list that was just made.
bool IsBeingRecorded(const CProject& project, const AFInfo& record)
{
    if (!project.remote.runsOnServer)
        return project.IsMeasuring() && IsSamePath(record.path, project.files.onlineDataFile);
    const std::scoped_lock lock(AutoFileListLock());
    const std::vector<AFInfo>& list = project.autoFiles.list;
    const auto own = std::ranges::find_if(list, [&](const AFInfo& file) { return IsSamePath(file.path, record.path); });
    return own == list.end() ||
           std::ranges::none_of(list, [&](const AFInfo& other) { return other.fileTime > own->fileTime; });
}

/// What lies beside the records. To ask for each of them whether it has such files means to read the whole folder.
struct RecordFolder {
    explicit RecordFolder(const QString& folder) : images(folder)
    {
        for (const FoundFile& file : ListFiles(folder, "*.idx", false))
            indexes.insert(GetFileBaseName(file.path).toLower(), file.path);
    }

    IRImageFolder images;
    QHash<QString, QString> indexes; ///< by their names in lower case, without the extension
};

bool DeleteRecord(CProject& project, const AFInfo& record, const RecordFolder& folder)
{
    if (IsBeingRecorded(project, record)) {
        ShowMessage(text::AcquisitionInProgress);
        return false;
    }
    const std::optional<QString> archive = BackupDataFile(project, record.path);
    if (!archive || (RemoveFile(record.path) != FILE_OK && FileExists(record.path))) {
        ShowMessage(text::OperationFailed, PromptIcon::Error);
        return false;
    }
    if (const QString index = folder.indexes.value(GetFileBaseName(record.path).toLower()); !index.isEmpty())
        RemoveFile(index);
    for (const QString& image : folder.images.FilesOf(record.path))
        RemoveFile(image);
    TheAuditTrail().LogProjectAction(AuditAction::DataDeleted, &project,
                                     {"AutoFile: " + GetFileTitleAfterTilde(record.path, false) + " --> " + *archive});
    return true;
}

bool PrepareTarget(CProject& target, const CProject& source, const QString& path)
{
    if (WouldReplaceFilesOf(path, source.files.path) ||
        OpenProjectWithBackup(target, source.files.path, {.flags = ProjectOpenFlag::Quiet}) !=
            ProjectOpenResult::Opened)
        return false;
    target.settings.origin = target.settings.storedOrigin = ProjectOrigin::Local;
    target.settings.autoFile.mode = AutoFileMode::Off;
    SetProjectPath(target, path);
    LeaveSecondCopyToSource(target, source);
    RemoveFollowUpFiles(path);
    return CopyCompanionFiles(source, target) &&
           SaveProjectFile(target, {.identity = SaveIdentity::Renew}) == SaveResult::Saved;
}

/// Block by block, so that the torn end of one file cannot put those after it out of step.
bool JoinRecords(CProject& source, const CProject& target, const QStringList& files)
{
    const std::vector<FilePart> parts = OrderFileParts(source, files);
    BusyWindow progress(text::MergingAutoFiles, static_cast<double>(parts.size()));
    RangeCopy copy{
        .sourceFile = {}, .targetFile = MakeSubDataFileName(target.files.path, {}), .flags = CopyFlag::NoBusyWindow};
    QStringList joined;
    for (std::size_t done = 0; done < parts.size(); ++done) {
        if (done > 0 && !progress.Update(static_cast<double>(done)))
            break;
        copy.sourceFile = parts[done].file;
        joined += copy.sourceFile;
        copy.blocks = parts[done].blocks;
        if (CopyDataRange(source, target, copy) == CopyResult::Failed)
            return false;
        copy.flags.Set(CopyFlag::Append);
    }
    joined.removeDuplicates();
    return CopyImages(target, joined) != CopyResult::Failed;
}

} // namespace

std::vector<AFInfo> ChooseAutoFileRecords(CProject& project)
{
    ScanAutoFiles(project);
    return SelectAutoFileRecords(project);
}

bool DeleteAutoFileRecords(CProject& project, const std::vector<AFInfo>& records)
{
    if (IsRecordedElsewhere(project))
        return false;
    const WaitCursor wait;
    const ProjectUse use(project);
    WaitForQueuedData(project);
    if (project.remote.runsOnServer)
        ScanAutoFiles(project);
    bool deleted = true;
    std::optional<BusyWindow> progress;
    if (records.size() > RecordsWorthProgress)
        progress.emplace(text::OperationInProgress, static_cast<double>(records.size()));
    const RecordFolder folder(GetFileDirectory(GetDataBasePath(project)));
    for (auto record = records.rbegin(); record != records.rend(); ++record) {
        if (progress && !progress->Update(static_cast<double>(record - records.rbegin())))
            break;
        deleted = DeleteRecord(project, *record, folder) && deleted;
        Connected<ResourceAnalyses>().InvalidateRADataPoints(project, record->firstTime, record->lastTime);
    }

    if (ScanAutoFiles(project) > 0)
        SelectAutoFile(project, NewestAutoFile, true);
    else if (!project.settings.zeroMeasurement.records.empty() && RemoveZeroMeasurement(project))
        SaveConfiguration(project);
    ForgetRecordedPositions(project);
    UpdateDataFileInfo(project);
    Connected<ProjectViews>().UpdateAllViews(project, ProjectViewHint::DataChanged);
    Connected<ProjectExplorer>().RefreshTree();
    return deleted;
}

bool CombineAutoFileRecords(CProject& project, const std::vector<AFInfo>& records, const QString& targetPath)
{
    const ProjectUse use(project);
    WaitForQueuedData(project);
    QStringList files;
    for (const AFInfo& record : records)
        files << record.path;
    if (!ConfirmRoomFor(TotalSize(files + ListImagesOf(files)), targetPath))
        return false;
    std::shared_ptr<CProject> target = CreateProject(OpenKind::Hidden);
    const bool combined = Guarded("PDDialog::OnPdoAfMerge", [&] {
        return PrepareTarget(*target, project, targetPath) && JoinRecords(project, *target, files);
    });
    RemoveProjectDocument(target);
    if (combined)
        TheAuditTrail().LogProjectAction(AuditAction::AutoFilesCombined, &project);
    else
        ShowMessage(text::OperationFailed, PromptIcon::Error);
    return combined;
}
