#include "app/commands/commands.h"

#include "app/core/documents.h"
#include "common/connector.h"
#include "common/files/crc_trailer.h"
#include "common/files/folders.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/strings/identifiers.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/model/interfaces/window_layouts.h"
#include "engine/project/model/open_projects.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/startup/program_paths.h"
#include "engine/settings/users/users.h"
#include "workbench/main/command_dialogs.h"

#include <algorithm>

namespace {

constexpr char KeyMark = '\x01';

void OpenProjectList()
{
    const std::optional<int> server = SelectProjectServer();
    const QString path = server ? SelectProjectListFile() : QString();
    if (!path.isEmpty())
        TheDAManager().StartProjectList({.path = path, .remoteServer = *server});
}

QByteArray SnapshotText()
{
    QByteArray text = "ZSS\n1\n";
    for (const std::shared_ptr<CProject>& project : ProjectDocuments()) {
        if (project->IsRemoteView() && !project->batch.linked)
            text += FormatStored("%d,0\n%s\n%s\n\n", project->remote.serverConnection,
                                 FormatGuid(project->settings.serverGuid), project->files.path.Get());
    }
    text += KeyMark + QByteArray("PE\n");
    if (const std::optional<int> link = Connected<BatchSession>().RemoteConnection())
        text += KeyMark + FormatBytes("BZSCI:\r\n%d\r\n", *link);
    return text;
}

void WriteStartupSnapshot()
{
    const QString user = GetCurrentUserName();
    const bool leavesProfiles = user.contains("..") || std::ranges::any_of(user, IsPathSeparator);
    const QString folder = JoinPath(GetProgramPath(ProgramPath::ProfilesFolder), MakeValidFileName(user));
    if (leavesProfiles || !EnsureDirectoryExists(folder) ||
        !WriteFileWithCrc(JoinPath(folder, "ZSS.inf"), SnapshotText(), true))
        ServiceMessage(text::OperationFailed);
    else
        Connected<WindowLayouts>().SaveLayoutToFile(JoinPath(folder, "ZSS.pwm"), "ZSS");
}

void LoadIntoServer()
{
    const int server = IsServiceClient() ? LocalServiceConnection : SelectRemoteServer();
    if (server != NoConnection)
        Connected<RemoteCommands>().OnLoadProjectIntoServer(server);
}

void Unlock(CProject& project)
{
    if (!Connected<RemoteCommands>().ZClientUnlockProject(project, ServerLock::Break))
        ServiceMessage(text::OperationFailed);
}

} // namespace

void HandleServerCommands()
{
    HandleCommand(Cmd::OpenProjectList, OpenProjectList);
    HandleCommand(Cmd::StartupSnapshot, WriteStartupSnapshot);
    HandleCommand(Cmd::TestPort, [] { DialogTestPort().DoModal(); });
    HandleCommand(Cmd::LoadIntoServer, LoadIntoServer);
    HandleCommand(Cmd::OpenFromServer, [] { Connected<RemoteCommands>().SelectOnlineProject(); });
    HandleCommand(Cmd::SetTargetComputer, [] { SelectProjectServer(true); });
    HandleProjectCommand(Cmd::UnlockProject, Unlock);
}
