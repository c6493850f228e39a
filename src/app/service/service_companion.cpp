#include "app/service/service_companion.h"

#include "app/core/main_window.h"
#include "app/core/network_servers.h"
#include "app/core/texts.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/system/program_state.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/settings/startup/instance_folders.h"
#include "engine/settings/startup/last_settings.h"

namespace {

constexpr Color Red = Rgb(255, 0, 0);
constexpr Color Green = Rgb(0, 255, 0);
constexpr Color Yellow = Rgb(255, 255, 0);

/// A file whose drive is away may come back. One that cannot be read is reported, and only once.
bool LoadSessionOfService(const QString& file)
{
    static QString unreadable;
    BatchSession& session = Connected<BatchSession>();
    if (session.IsLoaded() || file == unreadable || !FileExists(file))
        return false;
    // Before the message, during which the next call comes.
    unreadable = file;
    if (!session.Load(file))
        return false;
    unreadable.clear();
    return true;
}

} // namespace

void SyncWithService()
{
    const ServiceStatus status = ReadServiceStatus();
    RemoteClient& client = Connected<RemoteClient>();
    if (status.state >= ServiceState::Listening && !client.IsCompanionConnected() &&
        client.ZClientConnectServers(LocalServiceConnection)) {
        client.SetProjectServerConnection(LocalServiceConnection);
        Connected<MainWindow>().OnUpdateFrameTitle();
    }
    if (status.state == ServiceState::Running && LoadSessionOfService(status.sessionFile)) {
        TheAuditTrail().LogProjectAction(AuditAction::BatchSessionLoaded, nullptr, {status.sessionFile});
        if (status.sessionActive)
            client.ConnectToRemoteBatchSession(LocalServiceConnection);
    }
    if (status.state == ServiceState::Refresh)
        Connected<ProjectViews>().ScheduleControlBarUpdate(0);

    QString information =
        HasMessageLine(status.state) ? status.stateMessage : LoadResourceText(text::ServiceConfigurationMode);
    if (!status.message.isEmpty())
        information = status.message;
    const bool ready = status.state >= ServiceState::Running && client.IsCompanionConnected();
    Connected<MainWindow>().SetInfoText(information, status.state == ServiceState::StartingProject ? Yellow
                                                     : ready                                       ? Green
                                                                                                   : Red);
}

void EnterServiceConfigurationMode()
{
    SetProgramMode(ProgramMode::ServiceClient);
    // The service goes on with what "Smart quit" left. A restart that never comes would keep all commands locked.
    ChangeLastSettings([](LastSettingsInfo& last) { last.smartQuitRestart = false; });
    UseCompanionTemporaryFolder();
    StopNetworkServers();
    Connected<MainWindow>().SetInfoText(LoadResourceText(text::ServiceConfigurationMode), Red);
}
