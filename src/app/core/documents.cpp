#include "app/core/documents.h"

#include "app/core/main_window.h"
#include "app/core/texts.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/system/program_state.h"
#include "common/system/registry.h"
#include "common/texts.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/lifecycle/project_prompts.h"
#include "engine/project/model/interfaces/extras_menu.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/startup_settings.h"
#include "workbench/main/view_closing.h"

namespace {

constexpr int RecentFileCount = 15;
constexpr auto RecentKey = "ZELK8_2";
constexpr auto RecentValue = "Recent File List";
constexpr double BarUpdateDelay = 0.1;

void StoreRecentFiles(const QStringList& files)
{
    WriteRegistryValue(RecentKey, RecentValue, files.mid(0, RecentFileCount).join(u'\n').toUtf8());
    Connected<ExtrasMenu>().UpdateExtrasMenu();
}

QStringList RecentFilesWithout(const QString& path)
{
    QStringList files = RecentFiles();
    files.removeIf([&](const QString& file) { return file.compare(path, Qt::CaseInsensitive) == 0; });
    return files;
}

/// While only one project may be open, the idle one makes way.
bool CloseOtherProjects(const QString& path)
{
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->IsMeasuring() || project == FindLoadedProject(path) || !CloseConfiguration(*project) ||
            HasUnsavedEdits(*project) || !CloseProject(*project))
            return false;
    }
    return true;
}

std::optional<int> AskServiceOrClient()
{
    const RequestResult answer =
        ShowRequestDialog(text::SelectTarget, text::ServiceOrClientQuestion, text::Service, text::ClientButton);
    if (answer == REQ_CANCEL)
        return std::nullopt;
    return answer == REQ_YES ? LocalServiceConnection : NoConnection;
}

std::optional<int> AskRemoteServer(bool offerLocal)
{
    QStringList names;
    QList<int> connections;
    if (offerLocal) {
        names += LoadResourceText(text::Local);
        connections += NoConnection;
    }
    const auto settings = Settings();
    for (int index = 0; index < RemoteServerCount; ++index) {
        if (const ZServConnection& server = settings->remote.connections[index]; server.enabled) {
            names += server.computer;
            connections += index;
        }
    }
    const QString hint = (offerLocal ? LoadResourceText(text::LocalLoadHint) + "   " : QString()) +
                         LoadResourceText(text::ServerLoadHint);
    const int row = connections.size() > 1 ? RunSelectionWindow(names, hint) : 0;
    if (row < 0)
        return std::nullopt;
    const int connection = connections.value(row, NoConnection);
    const bool reached = connection == NoConnection || Connected<RemoteClient>().ZClientConnectServers(connection);
    return reached ? std::optional(connection) : std::nullopt;
}

} // namespace

std::optional<int> SelectProjectServer(bool alwaysAsk)
{
    RemoteClient& client = Connected<RemoteClient>();
    std::optional<int> server = client.ChosenProjectServer();
    if (IsServiceClient())
        server = alwaysAsk ? AskServiceOrClient() : server.value_or(NoConnection);
    else if (IsDataAcquisitionServer() && !(IsMasterControlOn() && AnyRemoteSessionEnabled()))
        server = NoConnection;
    else if (!server || alwaysAsk)
        server = AskRemoteServer(alwaysAsk);
    if (server)
        client.SetProjectServerConnection(*server);
    return server;
}

int SelectRemoteServer()
{
    const std::optional<int> target = SelectProjectServer();
    return (target == NoConnection ? AskRemoteServer(false) : target).value_or(NoConnection);
}

std::shared_ptr<CProject> OpenDocumentFile(const QString& requestedPath, Flags<OpenDocumentFlag> flags)
{
    if (!requestedPath.endsWith(".pro", Qt::CaseInsensitive))
        return nullptr;
    if (!ReachDriveOf(requestedPath))
        return nullptr;
    if (!FileExists(requestedPath)) {
        if (!flags.Has(OpenDocumentFlag::QuietIfMissing))
            ServiceMessage(text::NotFound);
        RemoveRecentFile(requestedPath);
        return nullptr;
    }
    const std::optional<QString> path = CheckLocalProjectCopy(requestedPath);
    if (!path)
        return nullptr;
    if (!TheDeviceManagerSettings().projectMultiMode) {
        if (!CloseOtherProjects(*path))
            return nullptr;
    } else if (TestProjectLoaded(*path, false) != ProjectOpenState::NotOpen) {
        return FindLoadedProject(*path);
    }

    const std::shared_ptr<CProject> project =
        OpenProjectDocument(*path, {.serverPath = *path == requestedPath ? QString() : requestedPath});
    project ? AddToRecentFileList(requestedPath) : RemoveRecentFile(requestedPath);
    if (!flags.Has(OpenDocumentFlag::NoBarUpdate))
        Connected<ProjectViews>().ScheduleControlBarUpdate(BarUpdateDelay);
    if (!IsServiceMode())
        Connected<MainWindow>().ShowActiveProjectWindows(true);
    return project;
}

QStringList RecentFiles()
{
    return QString::fromUtf8(ReadRegistryValue(RecentKey, RecentValue).value_or(QByteArray()))
        .split(u'\n', Qt::SkipEmptyParts);
}

void AddToRecentFileList(const QString& path)
{
    StoreRecentFiles(QStringList{path} + RecentFilesWithout(path));
}

void RemoveRecentFile(const QString& path)
{
    StoreRecentFiles(RecentFilesWithout(path));
}

void OnOpenRecentFile(const QString& path)
{
    const bool wasListed = RecentFiles().contains(path);
    if (!OpenDocumentFile(path) && wasListed && !RecentFiles().contains(path))
        AddToRecentFileList(path);
}
