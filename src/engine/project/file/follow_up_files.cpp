#include "engine/project/file/follow_up_files.h"

#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/strings/stored_text.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/old_second_copy.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/event_state.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/users/user_access.h"
#include "engine/settings/users/users.h"
#include "platform/file_system.h"

#include <algorithm>

namespace {

constexpr int RemoteEventLogMode = 1;

std::vector<platform::FileStatus> ListBeside(const QString& path, const QString& pattern)
{
    const QString folder = path.chopped(GetFileNameOfPath(path).size());
    return platform::ListFolder(folder.isEmpty() ? QStringLiteral(".") : ApplyPathSubstitutions(folder), pattern)
        .value_or(std::vector<platform::FileStatus>());
}

} // namespace

bool IsFollowUpFileExtension(const QString& name)
{
    static const QStringList Extensions = {"bak", "bak1", "dat", "pwm", "log", "ref", "ref2", "daf", "zm",
                                           "zmi", "mat",  "pol", "pce", "bwl", "bpl", "zs",   "rvy", "irdx",
                                           "idx", "afi",  "dl1", "dl2", "dl3", "dl4", "dl5"};
    const QString extension = GetFileExtension(name);
    return extension.startsWith(u"alm", Qt::CaseInsensitive) || Extensions.contains(extension, Qt::CaseInsensitive);
}

bool IsFollowUpFileOf(const QString& projectPath, const QString& foundPath)
{
    const QString base = RemoveFileExtension(projectPath);
    const QString found = RemoveFileExtension(foundPath);
    if (!found.startsWith(base, Qt::CaseInsensitive))
        return false;
    return found.size() == base.size() || found[base.size()] == u'~' || found[base.size()] == u'§';
}

NamesakeProjects::NamesakeProjects(const QString& projectPath) : m_title(GetFileBaseName(projectPath))
{
    for (const platform::FileStatus& entry : ListBeside(projectPath, QStringLiteral("*") + ProjectFileExtension)) {
        if (!entry.isFolder && IsFollowUpFileOf(m_title + ProjectFileExtension, entry.name))
            m_others += GetFileBaseName(entry.name);
    }
    if (m_others.removeOne(m_title))
        return;
    // A path in another case names the file that is there.
    const auto same = std::ranges::find(m_others, m_title.size(), &QString::size);
    m_otherCase = same != m_others.end();
    if (m_otherCase)
        m_title = m_others.takeAt(same - m_others.begin());
}

bool NamesakeProjects::Own(const QString& fileName) const
{
    return std::ranges::any_of(m_others, [&](const QString& other) {
        return other.size() > m_title.size() ? IsFollowUpFileOf(other + ProjectFileExtension, fileName)
                                             : fileName.startsWith(other);
    });
}

QStringList ListFollowUpFiles(const QString& path, bool includeSelf)
{
    const QString projectName = GetFileNameOfPath(path);
    const QString folder = path.chopped(projectName.size());
    QStringList files;
    if (GetFileBaseName(projectName).isEmpty())
        return files;
    const NamesakeProjects namesakes(path);
    for (const platform::FileStatus& entry : ListBeside(path, QStringLiteral("*"))) {
        if (!entry.isFolder && IsFollowUpFileExtension(entry.name) && IsFollowUpFileOf(projectName, entry.name) &&
            !namesakes.Own(entry.name))
            files += folder + entry.name;
    }
    if (includeSelf && FileExists(path))
        files += path;
    return files;
}

void RemoveFollowUpFiles(const QString& path, const QString& kept)
{
    if (IsRecordedElsewhere(path))
        return;
    for (const QString& file : ListFollowUpFiles(path)) {
        if (kept.isEmpty() || !IsSamePath(file, kept))
            RemoveFile(file);
    }
    // Consumption of data that are gone: the next project of this name would show it as its own.
    RemoveFile(ReplaceFileExtension(path, ".radp"));
}

bool RemoveProjectFile(const QString& path, bool noQuestions)
{
    if (path.isEmpty() || IsRecordedElsewhere(path) || (!noQuestions && !CheckProjectFileAccess(path)))
        return false;
    RemoveFollowUpFiles(path);
    const bool removed =
        !FileExists(path) || RemoveFile(path, noQuestions ? ErrorMode::Silent : ErrorMode::Show) == FILE_OK;
    if (!noQuestions)
        Connected<ProjectViews>().RemoveRecentFile(path);
    return removed;
}

void RemoveDataFileWithIndex(const QString& dataFile)
{
    RemoveFile(dataFile);
    RemoveFile(ReplaceFileExtension(dataFile, ".idx"));
}

void RemoveAdditionalSaveFiles(const CProject& project)
{
    if (!project.settings.secondCopy.enabled || project.HasRecordedData())
        return;
    const QString copy = GetAdditionalSaveName(project);
    // Under another name than the project's in the alternative folder, it holds what was recorded at home as well.
    const bool holdsMore =
        !project.settings.home.path.Get().isEmpty() && GetFileBaseName(copy) != GetFileBaseName(project.files.path);
    if (!holdsMore && !IsSamePath(copy, project.files.path) && !IsSecondCopyOfOther(project))
        RemoveFollowUpFiles(copy);
}

bool RemoveProjectData(CProject& project)
{
    if (project.IsRemoteView() && !Connected<RemoteClient>().ZClientSendMessage(
                                      project.remote.serverConnection, ZSERV_MSG_DELETE_DATA,
                                      {.projectGuid = project.settings.serverGuid,
                                       .value = RemoteEventLogMode,
                                       .text = FormatStored("%s\n%s\n", GetCurrentUserName(), GetUserId())}))
        return false;
    {
        std::scoped_lock lock(project.events.lock);
        const QString path = GetEventLogFileName(project);
        // Of a server's file, a client may have no more than the right to read it.
        if (RemoveFile(path) != FILE_OK && FileExists(path) && !project.IsRemoteView())
            return false;
        project.events.log.clear();
    }
    Connected<ProjectViews>().UpdateAllViews(project, ProjectViewHint::DataChanged);
    return true;
}
