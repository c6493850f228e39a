// The files that clients fetch, reserve and replace.

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/time/clock.h"
#include "engine/hooks/remote_commands.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/events/channel_events.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/project_file.h"
#include "engine/project/file/project_text.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/file/sections/file_versions.h"
#include "engine/project/file/sections/project_keys.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/channels/channel_renumbering.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/project.h"
#include "engine/settings/explorer/project_tree_settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/consumption/costs.h"
#include "features/project_editor/config_session.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/peer_path.h"
#include "features/remote/wire/remote_records.h"
#include "features/window_layouts/project_window_manager.h"

#include <QDir>

namespace {

constexpr auto InvalidArgument = static_cast<std::int32_t>(0x80070057);
constexpr double FileLockSeconds = 1800;

QByteArray ReadServedFile(const QString& path)
{
    RequireOfPeer(GetFileSize64(path) <= MaxFramePayload);
    return ReadFileToBuffer(path);
}

// Project files

void ZServReadProjectFile(ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.RequiredProject();
    SetConnectInfo(*project, {.clientId = request.client->id});
    const std::int64_t size = GetFileSize64(project->files.path);
    if (size == 0 || size > request.header.replyCapacity) {
        request.result = InvalidArgument;
        return;
    }
    request.ReplyCapped(ReadServedFile(project->files.path));
    RequireOfPeer(!request.reply.isEmpty());
    request.client->projects[request.header.guid] = std::make_shared<ClientsProject>(request.reply);
    request.client->loadedChannels[request.header.guid] =
        std::make_shared<const std::vector<int>>(ChannelIds(*project));
}

QByteArrayView ReceivedFile(const ZServRequest& request)
{
    return QByteArrayView(request.payload).chopped(request.payload.endsWith('\0'));
}

QString WriteToTemporaryFile(const ZServRequest& request)
{
    const QString path = MakeTempFileName();
    if (path.isEmpty() || !WriteWholeFile(path, ReceivedFile(request))) {
        RemoveFile(path);
        throw BadPayload();
    }
    return path;
}

bool ReadsAsProject(QByteArrayView bytes)
{
    const std::optional<ProjectText> text = ProjectText::Split(bytes);
    if (!text || !(text->Version() <= ProjectFileVersion + FileVersion::Tolerance) ||
        (!text->IsChecksumRight() && text->Version() > FileVersion::LastWithoutChecksum))
        return false;
    const std::shared_ptr<CProject> trial = MakeProject();
    text->ReadHead(*trial, true);
    return text->ReadBody(*trial);
}

void OnUploadProject(ZServRequest& request)
{
    const qsizetype key = request.payload.indexOf(ProjectKey::RemoteFile);
    if (key < 0)
        return;
    PayloadReader reader(QByteArrayView(request.payload).sliced(key));
    reader.RawLine();
    const QString path = RequiredPath(PeerProjectPath(reader.Line().remove(u'\r')));
    RequireOfPeer(IsFreeForProject(path) && ReadsAsProject(ReceivedFile(request)) &&
                  WriteWholeFile(path, ReceivedFile(request)));
    RemoveFollowUpFiles(path);
    request.Post({.code = MF_CMD_OPEN_PROJECT,
                  .text1 = path,
                  .value = request.header.p5,
                  .param2 = std::clamp(request.header.p6, -1, INT_MAX - 1) + 1,
                  .param3 = static_cast<int>(OpenAudit::Plain)});
}

template <MainFrameCommand Code>
void PostReceivedProject(ZServRequest& request)
{
    // A client that has changed a configuration waits to be told that its project is not open any more.
    if (!request.Project() && Code != MF_CMD_RELOAD_CONFIGURATION)
        return;
    const QString path = WriteToTemporaryFile(request);
    auto remove = qScopeGuard([&] { RemoveFile(path); });
    request.Post({.code = Code,
                  .text1 = path,
                  .value = request.header.p5,
                  .param2 = request.header.p6,
                  .projectGuid = request.header.guid});
    remove.dismiss();
    if (Code == MF_CMD_RELOAD_CONFIGURATION) // from now on the client's channels are those that it has sent
        request.client->loadedChannels.erase(request.header.guid);
}

/// The client waits for no later answer.
void OnReloadScreens(ZServRequest& request)
{
    RequireOfPeer(ReadsAsProject(ReceivedFile(request)));
    PostReceivedProject<MF_CMD_RELOAD_SCREEN_ITEMS>(request);
}

void OnListDirectory(ZServRequest& request)
{
    RequireOfPeer(request.header.replyCapacity > 0);
    const std::optional<QString> path =
        request.header.p5 == 1 ? PeerPath(request.Text()) : PeerPathBelow(GetProgramFolders().projects, request.Text());
    if (!path || !IsDirectory(*path))
        return request.ReplyCapped("DIRNONE\n");

    const QDir folder(ToNativePath(*path));
    const auto names = [&](const QStringList& patterns, QDir::Filters filter) {
        QStringList list = folder.entryList(patterns, filter, QDir::Name | QDir::IgnoreCase);
        list.removeIf([](const QString& name) { return name.contains(u'\n'); });
        return list;
    };
    const QStringList folders = names({}, QDir::Dirs | QDir::NoDotAndDotDot);
    const QStringList files = names({"*.pro"}, QDir::Files);
    QByteArray text = FormatStored("DIRCONTENT\n%d,0,0\n%s%d,0,0\n", static_cast<int>(folders.size()),
                                   JoinLines(folders), static_cast<int>(files.size()));
    for (const QString& name : files) {
        const QString file = folder.filePath(name);
        if (!request.AppendIfFits(text, FormatStored("%s;%lf;", name, GetFileTimeValue(file)) +
                                            QByteArray::number(qint64{GetFileSize64(file)}) + '\n'))
            break;
    }
    request.ReplyCapped(text);
}

// Reservations: each is the time in precise seconds at which it was made, or 0.

bool HasExpired(double fileLock)
{
    return fileLock == 0 || GetPerformanceSeconds() - fileLock > FileLockSeconds;
}

constexpr int ProjectConfiguration = 0;

void Reserve(const ZServRequest& request, int file, TimeValue& lock)
{
    lock = request.client->reservations[{request.header.guid, file}] = GetPerformanceSeconds();
}

/// False when the client's own reservation has expired, and somebody else has one.
bool EndReservation(const ZServRequest& request, int file, TimeValue& lock)
{
    auto& reservations = request.client->reservations;
    const auto own = reservations.find({request.header.guid, file});
    if (own != reservations.end()) {
        if (lock != 0 && lock != own->second)
            return false;
        reservations.erase(own);
    }
    lock = 0;
    return true;
}

void OnLockProjectEdit(ZServRequest& request)
{
    bool changed = false;
    if (const std::shared_ptr<CProject> project = request.Project()) {
        TimeValue& lock = project->edit.configOpenTime;
        switch (const auto mode = static_cast<ServerLock>(request.header.p5)) {
        case ServerLock::Take:
        case ServerLock::KeepAlive:
            changed = mode == ServerLock::KeepAlive || !IsConfigLocked(*project);
            if (changed)
                Reserve(request, ProjectConfiguration, lock);
            break;
        case ServerLock::Release:
            changed = lock != 0 && EndReservation(request, ProjectConfiguration, lock);
            break;
        case ServerLock::Break:
            lock = project->events.eventEditStart = request.server.resourceCostLock = 0;
            changed = true;
            break;
        }
    }
    request.ReplyCapped(WireText(changed ? "1" : "0"));
}

struct NamedFile {
    std::shared_ptr<CProject> project;
    SharedFile kind;
    QString path;
    TimeValue& lock;
};

std::optional<NamedFile> FileOf(const ZServRequest& request)
{
    const std::shared_ptr<CProject> project = request.Project();
    const auto kind = static_cast<SharedFile>(request.header.p6);
    if (project && kind == SharedFile::ChannelEvents)
        return NamedFile{project, kind, GetChannelEventFileName(*project), project->events.eventEditStart};
    if (project && kind == SharedFile::ResourceCosts)
        return NamedFile{project, kind, GetProgramPath(ProgramPath::ResourceCosts), request.server.resourceCostLock};
    return std::nullopt;
}

void OnLockFile(ZServRequest& request)
{
    const std::optional<NamedFile> file = FileOf(request);
    if (!file)
        return request.ReplyNumber(SharedFileUnknown);
    if (HasExpired(file->lock))
        file->lock = 0;
    if (file->lock != 0 && request.header.p5 != 0)
        return request.ReplyNumber(SharedFileInUse);
    const auto size = static_cast<std::int32_t>(GetFileSize64(file->path));
    if (size != 0 && request.header.p5 == 1)
        Reserve(request, request.header.p6, file->lock);
    request.ReplyNumber(size != 0 ? size : SharedFileMissing);
}

void OnGetFile(ZServRequest& request)
{
    if (const std::optional<NamedFile> file = FileOf(request))
        request.ReplyCapped(ReadServedFile(file->path));
}

void OnReleaseFile(ZServRequest& request)
{
    if (const std::optional<NamedFile> file = FileOf(request))
        EndReservation(request, request.header.p6, file->lock);
}

/// Whatever else lay there could be named as a script.
bool ReadsAs(SharedFile kind, const ZServRequest& request)
{
    if (kind == SharedFile::ChannelEvents)
        return ReadsAsChannelEvents(request.payload);
    const QString copy = WriteToTemporaryFile(request);
    const auto remove = qScopeGuard([&copy] { RemoveFile(copy); });
    return ReadConsumptionCosts(copy).has_value();
}

void OnPutFile(ZServRequest& request)
{
    const std::optional<NamedFile> file = FileOf(request);
    if (!file)
        return;
    RequireOfPeer(request.payload.isEmpty() || ReadsAs(file->kind, request));
    RequireOfPeer(EndReservation(request, request.header.p6, file->lock));
    RequireOfPeer(request.payload.isEmpty() ? RemoveFile(file->path) == FILE_OK || !FileExists(file->path)
                                            : WriteWholeFile(file->path, request.payload));
    if (file->kind == SharedFile::ResourceCosts)
        return Connected<ResourceAnalyses>().LoadResourceCosts();
    ClearChannelEvents(*file->project);
    ReadChannelEvents(*file->project);
    file->project->run.serviceJobs.Set(ServiceJob::RecordedDataChanged);
    request.server.ZServNotifyProjectClients(*file->project, ZCLIENT_MSG_SET_DOCUMENT_FLAG, {}, request.client->id);
}

// Layouts and the explorer's groups

void OnGetProjectTreeSettings(ZServRequest& request)
{
    request.reply = ReadServedFile(GetProjectTreeSettingsPath());
}

void OnGetWindowLayouts(ZServRequest& request)
{
    request.reply = ReadServedFile(GetLayoutFileName(*request.RequiredProject()));
}

void TakeProjectLayouts(CProject& project, const ZServRequest& request)
{
    PayloadReader reader = request.Reader();
    const QString path = RequiredPath(PeerPath(reader.Line()));
    ProjectWindowManager layouts;
    RequireOfPeer(layouts.Load(path, true) || (IsSamePath(path, GetLayoutFileName(project)) && !FileExists(path)));
    StartLayout& start = project.settings.onlineLayout;
    if (const QString reference = reader.Line(); !reference.isEmpty())
        start.reference = reference;
    start.enabled = request.header.p6 != 0;
    if (const LayoutReference named = SplitLayoutReference(start.reference);
        !named.common && !layouts.FindLayout(named.name))
        start = {};
    RequireOfPeer(SaveConfiguration(project, true) && layouts.Save(GetLayoutFileName(project), &project));
    Connected<WindowLayouts>().LoadWindowLayouts(project);
}

void OnWindowLayouts(ZServRequest& request)
{
    // The companion shares the working folder, in which the layouts of the machine lie.
    if (static_cast<LayoutFileKind>(request.header.p5) != LayoutFileKind::Project || request.header.guid.isNull())
        Connected<WindowLayouts>().LoadMachineWindowLayouts(false);
    else if (const std::shared_ptr<CProject> project = request.Project())
        TakeProjectLayouts(*project, request);
}

} // namespace

bool IsFreeForProject(const QString& path)
{
    return !FindLoadedProject(path, ProjectMatch::EitherPath) && !IsRecordedElsewhere(path);
}

void AddFileRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_GET_PROJECT_FILE, {ZServReadProjectFile, OnGuiThread});
    table.Add(ZSERV_CMD_LIST_DIRECTORY, {OnListDirectory});
    table.Add(ZSERV_CMD_LOCK_PROJECT_EDIT, {OnLockProjectEdit, OnGuiThread});
    table.Add(ZSERV_CMD_LOCK_FILE, {OnLockFile, OnGuiThread});
    table.Add(ZSERV_CMD_GET_FILE, {OnGetFile, OnGuiThread});
    table.Add(ZSERV_CMD_GET_PROJECT_TREE_SETTINGS, {OnGetProjectTreeSettings});
    table.Add(ZSERV_MSG_GET_WINDOW_LAYOUTS, {OnGetWindowLayouts});
    table.Add(ZSERV_MSG_UPLOAD_PROJECT, {OnUploadProject, OnGuiThread | CarriesFile});
    table.Add(ZSERV_MSG_REPLACE_PROJECT, {PostReceivedProject<MF_CMD_RELOAD_CONFIGURATION>, CarriesFile});
    table.Add(ZSERV_MSG_RELOAD_PROJECT, {OnReloadScreens, OnGuiThread | CarriesFile});
    table.Add(ZSERV_MSG_RELEASE_FILE, {OnReleaseFile, OnGuiThread});
    table.Add(ZSERV_MSG_PUT_FILE, {OnPutFile, OnGuiThread | CarriesFile});
    table.Add(ZSERV_MSG_WINDOW_LAYOUTS, {OnWindowLayouts, OnGuiThread | CompanionOnly});
}
