#include "engine/project/file/recording_lock.h"

#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "platform/file_error.h"
#include "platform/mounted_drives.h"
#include "platform/stop_signal.h"

#include <algorithm>
#include <map>
#include <mutex>

namespace {

bool WasRefused(const File& file)
{
    return !file && platform::LastFileError() == platform::FileError::SharingViolation;
}

class HeldLock {
public:
    HeldLock(QString path, File file) : m_path(std::move(path)), m_file(std::move(file)) {}
    ~HeldLock()
    {
        // A slow drive takes long for that, and holds up the end of the program. The next start takes the file again.
        const bool isLeft = platform::IsStopRequested() && platform::FindDrive(ApplyPathSubstitutions(m_path));
        if (m_file && !isLeft)
            RemoveFile(m_path);
    }

    bool IsFor(const QString& path) const { return m_file && IsSamePath(m_path, path); }

private:
    QString m_path;
    File m_file;
};

using HeldLocks = std::vector<std::shared_ptr<HeldLock>>;

struct LockTable {
    std::mutex mutex;
    std::map<const CProject*, HeldLocks> byProject;

    std::shared_ptr<HeldLock> Find(const QString& lockPath) const
    {
        for (const auto& [project, locks] : byProject) {
            const auto found = std::ranges::find_if(locks, [&](const auto& lock) { return lock->IsFor(lockPath); });
            if (found != locks.end())
                return *found;
        }
        return nullptr;
    }
};

/// Never destroyed: at the end of the process the services that removing a file needs may be gone.
LockTable& Table()
{
    static LockTable& table = *new LockTable;
    return table;
}

QString LockPathOf(const QString& projectPath)
{
    return projectPath.chopped(GetFileNameOfPath(projectPath).size()) + u'.' + GetFileBaseName(projectPath) + ".lock";
}

/// Null when another process holds it.
std::shared_ptr<HeldLock> Take(const QString& lockPath)
{
    const auto open = [&lockPath](OpenMode mode, Share share = Share::DenyAll) {
        return OpenFileShared(lockPath, mode, share);
    };
    File file = open(OpenMode::OpenOrCreate);
    // Another user may have left the file. On NFS, only who may write to it can keep others out.
    if (!file && !WasRefused(file)) {
        const bool isOutOfTheWay = open(OpenMode::Read, Share::DenyWrite) && RemoveFile(lockPath) == FILE_OK;
        file = open(isOutOfTheWay ? OpenMode::OpenOrCreate : OpenMode::Read);
    }
    if (WasRefused(file))
        return nullptr;
    return std::make_shared<HeldLock>(lockPath, std::move(file));
}

bool TakeAll(LockTable& table, const CProject& project)
{
    HeldLocks locks;
    for (const QString& path : {GetDataBasePath(project), project.settings.home.path.Get()}) {
        if (path.isEmpty())
            continue;
        const std::shared_ptr<HeldLock> held = table.Find(LockPathOf(path));
        if (!locks.emplace_back(held ? held : Take(LockPathOf(path))))
            return false;
    }
    table.byProject[&project] = std::move(locks);
    return true;
}

} // namespace

bool LockForRecording(const CProject& project)
{
    const std::scoped_lock lock(Table().mutex);
    return TakeAll(Table(), project);
}

void MoveRecordingLock(const CProject& project)
{
    const std::scoped_lock lock(Table().mutex);
    if (Table().byProject.contains(&project))
        TakeAll(Table(), project);
}

void UnlockRecording(const CProject& project)
{
    const std::scoped_lock lock(Table().mutex);
    Table().byProject.erase(&project);
}

bool IsRecordedElsewhere(const QString& projectPath)
{
    const QString lockPath = LockPathOf(projectPath);
    const std::scoped_lock lock(Table().mutex);
    return !Table().Find(lockPath) && WasRefused(OpenFileShared(lockPath, OpenMode::Read, Share::DenyWrite));
}

bool IsRecordedElsewhere(const CProject& project)
{
    return IsRecordedElsewhere(GetDataBasePath(project));
}
