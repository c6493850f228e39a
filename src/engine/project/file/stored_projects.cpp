#include "engine/project/file/stored_projects.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/foreign_setup.h"
#include "engine/project/file/project_file.h"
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

QByteArray DigestOfCopy(const CProject& project, QByteArray text)
{
    if (const qsizetype starts = FindKeyLine(text, ProjectKey::MeasurementStarts);
        starts >= 0 && !UsesMeasurementStarts(project))
        text.remove(starts, FindKeyLine(QByteArrayView(text).sliced(starts), ProjectKey::Channels));
    return DigestOf(text);
}

bool HoldsCopy(const QString& path, const CProject& project)
{
    const QByteArray bytes = ReadFileToBuffer(path);
    const auto text = ProjectText::Split(bytes);
    const auto identity = text && text->IsChecksumRight() ? ReadProjectFileGuid(path) : std::nullopt;
    return identity && DigestOfCopy(project, bytes) ==
                           DigestOfCopy(project, FormatProjectFile(project, identity->guid, PathAtHome(project)));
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
    return DigestOfCopy(project, FormatProjectFile(project, project.settings.guid));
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

bool IsUnchangedHere(const CProject& project)
{
    auto& [lock, files] = TheStoredProjects();
    const QByteArray digest = DigestOf(project);
    const std::scoped_lock locked(lock);
    return files[project.files.path].digest == digest;
}

bool IsSecondCopyStored(const CProject& project)
{
    const QString copy = GetAdditionalSaveName(project);
    const QByteArray digest = DigestOfCopy(project);
    auto& [lock, files] = TheStoredProjects();
    std::unique_lock locked(lock);
    const bool isKnown = files[copy].fileTime != 0;
    locked.unlock();
    if (isKnown)
        return IsStoredAt(copy, digest);
    bool isStored = false;
    // Its drive may be slow.
    DoLongWork("Reading second copy...", BusyFlag::NoCancel, [&](const WorkReport&) {
        const std::int64_t fileTime = GetProjectFileTime(copy);
        isStored = fileTime != 0 && HoldsCopy(copy, project);
        if (isStored)
            NoteStoredProject(copy, fileTime, digest);
    });
    return isStored;
}
