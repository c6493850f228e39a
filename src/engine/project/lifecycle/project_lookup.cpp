#include "engine/project/lifecycle/project_lookup.h"

#include "common/connector.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/prompts.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/texts.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"

#include <algorithm>

namespace {

constexpr QChar WorkingCopyMark = u'?';

bool Matches(const CProject& project, const QString& name, ProjectMatch match)
{
    switch (match) {
    case ProjectMatch::PartOfName:
        return GetFileBaseName(project.files.path).contains(name, Qt::CaseInsensitive);
    case ProjectMatch::DisplayPath:
        return IsSamePath(project.files.displayPath, name);
    case ProjectMatch::EitherPath:
        return IsSamePath(project.files.path, name) || IsSamePath(project.files.displayPath, name);
    default:
        return IsSamePath(project.files.path, name);
    }
}

bool HasGuid(const CProject& project, const QUuid& guid, GuidMatch match)
{
    if (match == GuidMatch::OnServer)
        return project.settings.serverGuid == guid;
    return project.settings.guid == guid &&
           (match == GuidMatch::Own || project.settings.origin == ProjectOrigin::Local);
}

/// The file of a view may be numbered to keep it apart.
QString ShownPath(const CProject& project)
{
    const bool isView = project.IsRemoteView() && !project.remote.serverPath.isEmpty();
    return isView ? project.remote.serverPath : project.files.displayPath.Get();
}

/// The innermost one in which the paths differ.
QString FolderApartFrom(const QString& other, const QString& path)
{
    const QString folder = WithoutTrailingSeparator(GetFileDirectory(path));
    const QString otherFolder = WithoutTrailingSeparator(GetFileDirectory(other));
    const QString name = GetFileNameOfPath(folder);
    const bool isSame = name.compare(GetFileNameOfPath(otherFolder), Qt::CaseInsensitive) == 0;
    return name.isEmpty() ? GetFileDirectory(path) : isSame ? FolderApartFrom(otherFolder, folder) : name;
}

ProjectOpenState AskProjectServer(const QString& path, bool quiet)
{
    RemoteClient& client = Connected<RemoteClient>();
    const int connection = client.ProjectServerConnection();
    if (connection == NoConnection)
        return ProjectOpenState::NotOpen;
    const RemoteProjectUse use = client.ZClientIsProjectInUseOnServer(connection, path, quiet);
    if (use == RemoteProjectUse::Unused)
        return ProjectOpenState::NotOpen;
    return use == RemoteProjectUse::Measuring ? ProjectOpenState::Measuring : ProjectOpenState::Open;
}

} // namespace

std::shared_ptr<CProject> FindLoadedProject(const QString& name, ProjectMatch match)
{
    const bool wantsWorkingCopy = name.startsWith(WorkingCopyMark) && match != ProjectMatch::PartOfName;
    const QString wanted = wantsWorkingCopy ? name.sliced(1) : name;
    std::vector<std::shared_ptr<CProject>> projects = OpenProjects();
    // A dialog may still hold one that has been closed.
    std::erase_if(projects, [documents = ProjectDocuments()](const auto& project) {
        return project->document.closing && std::ranges::find(documents, project) == documents.end();
    });
    if (match == ProjectMatch::PartOfName) {
        // "Oven" is not "Oven 2", whichever was opened first.
        std::ranges::stable_partition(projects, [&](const auto& project) {
            return GetFileBaseName(project->files.path).compare(wanted, Qt::CaseInsensitive) == 0;
        });
    }
    std::ranges::stable_partition(projects,
                                  [](const auto& project) { return project->document.openKind != OpenKind::Hidden; });
    for (const std::shared_ptr<CProject>& project : projects) {
        if (!Matches(*project, wanted, match))
            continue;
        const std::shared_ptr<CProject> copy = wantsWorkingCopy ? project->edit.workingCopy.lock() : nullptr;
        return copy ? copy : project;
    }
    return nullptr;
}

std::shared_ptr<CProject> FindProjectDocument(const QUuid& guid, GuidMatch match)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (HasGuid(*project, guid, match))
            return project;
    }
    return nullptr;
}

std::shared_ptr<CProject> FindViewOfServer(const QUuid& serverGuid, int connection)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->IsRemoteView() && project->remote.serverConnection == connection &&
            HasGuid(*project, serverGuid, GuidMatch::OnServer))
            return project;
    }
    return nullptr;
}

QUuid IdentityAmongServers(const QUuid& serverGuid, int connection)
{
    const bool isConfigured = connection >= 0 && connection < RemoteServerCount;
    return isConfigured
               ? QUuid::createUuidV5(serverGuid, Settings()->remote.connections[connection].computer.toCaseFolded())
               : serverGuid;
}

bool HasIdentityAmongServers(const CProject& project)
{
    const ProjectSettings& settings = project.settings;
    return project.IsRemoteView() && settings.guid != settings.serverGuid &&
           settings.guid == IdentityAmongServers(settings.serverGuid, project.remote.serverConnection);
}

QString NameAmong(const QStringList& paths, const QString& path)
{
    const QString name = GetFileBaseName(path);
    // A batch file may lie beside its project.
    const auto namesake = std::ranges::find_if(paths, [&](const QString& other) {
        return GetFileBaseName(other).compare(name, Qt::CaseInsensitive) == 0 &&
               GetFileDirectory(other).compare(GetFileDirectory(path), Qt::CaseInsensitive) != 0;
    });
    return namesake == paths.end() ? name : Format("%s (%s)", name, FolderApartFrom(*namesake, path));
}

QString ShownProjectName(const CProject& project)
{
    const auto connectionOf = [](const CProject& owner) {
        return owner.IsRemoteView() ? owner.remote.serverConnection : NoConnection;
    };
    const int connection = connectionOf(project);
    QStringList paths, pathsElsewhere;
    for (const std::shared_ptr<CProject>& other : ProjectDocuments()) {
        if (!other->edit.isWorkingCopy && !other->document.closing)
            (connectionOf(*other) == connection ? paths : pathsElsewhere) += ShownPath(*other);
    }
    const QString path = ShownPath(project);
    const QString name = GetFileBaseName(path);
    const auto isNamesake = [&](const QString& other) {
        return GetFileBaseName(other).compare(name, Qt::CaseInsensitive) == 0;
    };
    if (connection < 0 || connection >= RemoteServerCount || std::ranges::none_of(pathsElsewhere, isNamesake))
        return NameAmong(paths, path);
    return Format("%s (%s)", NameAmong(paths, path), Settings()->remote.connections[connection].computer);
}

int CountProjectDocuments()
{
    return static_cast<int>(std::ranges::count_if(ProjectDocuments(), [](const auto& project) {
        return !project->run.condition.Has(ProjectState::ConfigurationOpen);
    }));
}

std::shared_ptr<CProject> GetActiveProject()
{
    if (std::shared_ptr<CProject> project = Connected<ProjectViews>().ActiveProject())
        return project;
    const std::vector<std::shared_ptr<CProject>> documents = ProjectDocuments();
    return TheDeviceManagerSettings().projectMultiMode || documents.empty() ? nullptr : documents.front();
}

Channel* GetActiveProjectChannel(int number, std::shared_ptr<CProject>* project)
{
    const std::shared_ptr<CProject> active = GetActiveProject();
    if (!active)
        return nullptr;
    if (project)
        *project = active;
    return active->channels.Find(number);
}

ProjectOpenState TestProjectLoaded(const QString& path, bool quiet)
{
    // Folders may have dots too.
    const auto baseOf = [](const QString& file) { return file.chopped(GetPathExtension(file).size()); };
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (!IsSamePath(baseOf(project->files.path), baseOf(path)) &&
            !IsSamePath(baseOf(project->files.displayPath), baseOf(path)))
            continue;
        if (!quiet)
            ShowMessage(text::ProjectInUse);
        return project->IsMeasuring() ? ProjectOpenState::Measuring : ProjectOpenState::Open;
    }
    return AskProjectServer(path, quiet);
}

ProjectOpenState TestProjectOpen(const QString& path, bool quiet)
{
    if (!IsRecordedElsewhere(path))
        return TestProjectLoaded(path, quiet);
    if (!quiet)
        ShowMessage(text::ProjectInUse);
    return ProjectOpenState::Measuring;
}

int CountConnectedRemoteSessions()
{
    int count = 0;
    for (int connection = 0; connection < RemoteServerCount; ++connection)
        count += Connected<RemoteClient>().IsServerConnected(connection) ? 1 : 0;
    return count;
}

int CountConfiguredRemoteSessions()
{
    return static_cast<int>(std::ranges::count_if(Settings()->remote.connections, [](const ZServConnection& server) {
        return server.enabled && !server.computer.isEmpty();
    }));
}

bool AnyRemoteSessionEnabled()
{
    return std::ranges::any_of(Settings()->remote.connections, &ZServConnection::enabled);
}
