#include "engine/project/file/stored_projects.h"

#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_text.h"
#include "engine/project/file/sections/project_keys.h"
#include "engine/project/file/sections/section_reader.h"
#include "engine/project/model/project.h"
#include "engine/project/recording/reading/data_file_state.h"

#include <QCryptographicHash>

#include <algorithm>
#include <map>
#include <mutex>

namespace {

struct StoredProject {
    std::int64_t fileTime = 0;
    QByteArray digest;
};

struct StoredProjects {
    std::mutex lock;
    std::map<QString, StoredProject> files;
};

StoredProjects& TheStoredProjects()
{
    static StoredProjects projects;
    return projects;
}

} // namespace

QByteArray DigestOf(const CProject& project)
{
    return DigestOf(FormatProjectFile(project, project.settings.guid, {}));
}

QByteArray DigestOf(QByteArrayView projectFile)
{
    const QByteArrayView text = projectFile.chopped(std::min<qsizetype>(sizeof(std::uint16_t), projectFile.size()));
    const qsizetype time = std::max<qsizetype>(FindKeyLine(text, ProjectKey::SaveTime), 0);
    const qsizetype afterTime = std::max(text.indexOf('\n', text.indexOf('\n', time) + 1), time);
    QCryptographicHash hash(QCryptographicHash::Sha1);
    hash.addData(text.first(time));
    hash.addData(text.sliced(afterTime));
    return hash.result();
}

QByteArray DigestOfCopy(const CProject& project)
{
    QByteArray text = FormatProjectFile(project, project.settings.guid, {});
    if (const qsizetype starts = FindKeyLine(text, ProjectKey::MeasurementStarts);
        starts >= 0 && !UsesMeasurementStarts(project))
        text.remove(starts, FindKeyLine(QByteArrayView(text).sliced(starts), ProjectKey::Channels));
    return DigestOf(text);
}

void NoteStoredProject(const QString& path, std::int64_t fileTime, const QByteArray& digest)
{
    auto& [lock, files] = TheStoredProjects();
    const std::scoped_lock locked(lock);
    files[path] = {fileTime, digest};
}

bool IsStoredAt(const QString& path, const QByteArray& digest)
{
    auto& [lock, files] = TheStoredProjects();
    std::unique_lock locked(lock);
    const StoredProject stored = files[path];
    locked.unlock();
    return stored.fileTime != 0 && stored.digest == digest && GetProjectFileTime(path) == stored.fileTime;
}
