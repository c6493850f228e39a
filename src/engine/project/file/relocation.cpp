#include "engine/project/file/relocation.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "engine/project/change/take_over.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/project/model/project_locks.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/model/state/save_target.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/recording/autofiles/auto_file_scan.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"

#include <QRegularExpression>

#include <algorithm>
#include <utility>

namespace {

constexpr std::int64_t BytesPerMegabyte = 1'000'000;

void MoveToPath(CProject& project, const QString& path)
{
    const bool ownFiles = IsSamePath(RemoveFileExtension(path), RemoveFileExtension(project.files.path));
    SetProjectPath(project, path);
    MoveRecordingLock(project);
    MakeDataFileName(project);
    if (!ownFiles)
        RemoveFollowUpFiles(path);
}

/// With what a broken write may have added.
std::int64_t LengthOfRecording(const CProject& project)
{
    const QString dataFile = project.files.onlineDataFile;
    const std::optional<PendingWrite>& broken = project.saving.pendingWrite;
    return broken && broken->path == dataFile ? broken->length + broken->dataSize
                                              : TheSaveManager().WrittenLength(dataFile);
}

/// Data without a project file count too: that file is written later than the first scans.
QString FindUnusedName(const QString& folder, const QString& title)
{
    for (int number = 1;; ++number) {
        const QString path = JoinPath(folder, Format("%s_(%d)%s", title, number, ProjectFileExtension));
        if (ListFollowUpFiles(path, true).isEmpty() && !FindLoadedProject(path))
            return path;
    }
}

} // namespace

bool ChangeProjectPath(CProject& project, const QString& newPath, Flags<PathChange> flags)
{
    if (!newPath.isEmpty())
        MoveToPath(project, newPath);
    if (flags.Has(PathChange::PrepareMath) && InitMath(project, true))
        RestartRunningMath(project);
    if (SaveProjectFile(project) != SaveResult::Saved)
        return false;
    if (!newPath.isEmpty()) {
        Connected<WindowLayouts>().SaveWindowLayouts(project, GetLayoutFileName(project));
        Connected<ProjectViews>().AddRecentFile(project.files.path);
    }
    SaveSecondCopyProjectFile(project);
    if (flags.Has(PathChange::AnnounceConfiguration))
        PostCommand({.code = MF_CMD_NOTIFY_CONFIG_CHANGED, .projectGuid = project.settings.guid});
    return true;
}

bool RelocateToAlternativeFolder(CProject& project)
{
    if (!TheSaveManager().CanUseAlternativeDirectory() || project.saving.inAlternativeFolder.exchange(true))
        return false;
    const QString path = FindUnusedName(Settings()->folders.alternativeSaving, GetFileBaseName(project.files.path));
    project.settings.home.guid = project.settings.guid;
    project.settings.home.path = GetDataBasePath(project);
    SetProjectPath(project, path);
    MoveRecordingLock(project);

    const std::int64_t recordedLength = LengthOfRecording(project);
    const QString dataFile = MakeSubDataFileName(path, GetFileTitleAfterTilde(project.files.onlineDataFile, true));
    project.files.onlineDataFile = dataFile;
    project.files.dataFile = dataFile;
    {
        std::scoped_lock lock(AutoFileListLock());
        AutoFileState& files = project.autoFiles;
        files.filesAtHome = std::exchange(files.list, {});
        for (AFInfo& file : files.filesAtHome) {
            file.fileTime = project.run.scanTime;
            file.fileSize = 0;
            // The list knows the files of this measurement from before their first scan.
            const bool isOnline = file.name == files.onlineName.Get();
            if (isOnline || file.firstTime != 0)
                file.scanCount = std::max<std::int64_t>(file.scanCount, 1);
            if (isOnline) {
                file.fileSize = recordedLength;
                file.lastTime = file.fileTime;
            }
        }
        files.selectedIndex = -1;
    }
    SaveFilesAtHome(project);
    project.run.condition.Set(ProjectState::NoRecordedData);
    project.run.jobs.Set({ProjectJob::RefreshTitles, ProjectJob::SaveProjectFile});
    return true;
}

std::vector<AFInfo> ListFilesAtHome(const CProject& project)
{
    if (project.settings.home.path.Get().isEmpty())
        return {};
    std::unique_lock lock(AutoFileListLock());
    std::vector<AFInfo> files = project.autoFiles.filesAtHome;
    lock.unlock();
    for (AFInfo& file : files)
        file.path = MakeSubDataFileName(project.files.path, file.name);
    return files;
}

bool IsRelocatedFile(const QString& path)
{
    static const QRegularExpression name(R"(_\(\d+\)([~§].*)?$)");
    return name.match(GetFileBaseName(path)).hasMatch();
}

void CheckDataSizeLimit(CProject& project)
{
    const std::int64_t limit = project.settings.autoFile.sizeLimitMegabytes * BytesPerMegabyte;
    const auto isFull = [limit](const QString& path) { return !path.isEmpty() && GetFileSize64(path) >= limit; };
    if (isFull(project.files.onlineDataFile) ||
        std::ranges::any_of(project.scanDevices, isFull, &ScanDeviceEntry::thermalImageFile))
        project.run.jobs.Set(ProjectJob::ChangeAutoFile);
}
