#include "app/service/service_operations.h"

#include "app/core/main_window.h"
#include "app/core/network_servers.h"
#include "app/core/texts.h"
#include "app/service/service_companion.h"
#include "app/service/texts.h"
#include "common/busy.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/files/path_substitutions.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/acquisition/engine/device_control.h"
#include "engine/acquisition/manager/service_status.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/data_logging.h"
#include "engine/hooks/file_import.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/open_projects.h"
#include "engine/settings/startup/startup_settings.h"
#include "features/acquisition_manager/ui/manager_window.h"
#include "platform/process.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"

namespace {

using State = ServiceUnit::State;

constexpr int WaitStepMilliseconds = 500;
constexpr int StartAttempts = 20;
constexpr int StopAttempts = 61;

bool Refuse(const Text& reason)
{
    ServiceMessage(reason);
    return false;
}

bool Check(const ServiceUnit::Result& result, const char* operation)
{
    if (result)
        return true;
    const QString message = Format("%s Error=%d\n%s", operation, result.code, result.output);
    WriteTrace(message);
    ServiceMessageText(message);
    return false;
}

bool CloseAllIdleProjects()
{
    Connected<MainWindow>().CloseIdleProjects({}, {}, 0);
    return ProjectDocuments().empty() || Refuse(text::CloseProjectsForService);
}

QStringList ServiceCommandLine()
{
    QStringList command{platform::ExecutablePath()};
    if (const QString keyFile = Startup()->keyFile; !keyFile.isEmpty() && FileExists(keyFile))
        command << "--ini" << ToNativePath(MakeAbsolutePath(keyFile));
    return command << "-SERVICE";
}

bool WaitUntil(const std::function<bool()>& reached, int attempts)
{
    const WaitCursor wait;
    for (; !reached(); --attempts) {
        if (attempts == 0)
            return false;
        SleepMilliseconds(WaitStepMilliseconds);
        PumpOneMessage();
    }
    return true;
}

/// Projects are no longer made and opened in the service.
void LeaveService()
{
    Connected<RemoteClient>().SetProjectServerConnection({});
    Connected<MainWindow>().OnUpdateFrameTitle();
}

void Record(AuditAction action)
{
    TheAuditTrail().LogAction(action);
    Connected<ProjectViews>().ScheduleControlBarUpdate(0);
}

} // namespace

ServiceOperations::ServiceOperations(ServiceUnit unit, std::function<bool(bool)> setFolderOwner)
    : m_unit(std::move(unit)), m_setFolderOwner(std::move(setFolderOwner))
{
}

bool ServiceOperations::OpenServiceManager() const
{
    return m_unit.IsManagerReachable() || Refuse(text::ServiceManagerUnreachable);
}

bool ServiceOperations::CheckInstalled() const
{
    return OpenServiceManager() && (m_unit.IsServiceInstalled() || Refuse(text::ServiceNotInstalled));
}

bool ServiceOperations::WaitForState(State state, int attempts) const
{
    // systemd calls the service active as soon as its process exists; it has come up once it publishes its status.
    const auto reached = [&] {
        const State now = m_unit.QueryServiceState();
        return (now == State::NotInstalled ? State::Stopped : now) == state &&
               (state != State::Running || IsServiceConnectionOpen());
    };
    return WaitUntil(reached, attempts);
}

bool ServiceOperations::Install()
{
    if (!CloseAllIdleProjects() || !OpenServiceManager())
        return false;
    if (m_unit.IsServiceInstalled())
        return true;
    if (!Check(m_unit.Install(ServiceCommandLine()), "CreateService"))
        return false;
    Record(AuditAction::ServiceInstalled);
    return true;
}

void ServiceOperations::ReleaseForService()
{
    const WaitCursor wait;
    StopNetworkServers();
    Connected<CloudUpload>().StopCloudUploadThread();
    Connected<SqlLogging>().StopSqlLoggingThread();
    Connected<FileImport>().StopImportManager();
    ReleaseDevices();
    for (int index = 0; index < DeviceCount(); ++index)
        SendDeviceCommand(DEV_CMD_SHUTDOWN, index);
    m_setFolderOwner(false);
}

/// There is no service, so this program goes on by itself.
void ServiceOperations::TakeBack()
{
    if (!m_setFolderOwner(true) || !IsNormalMode())
        return;
    UpdateAllDevices();
    InitAutoRunDevices();
    Connected<FileImport>().StartImportManager();
    StartNetworkServers();
}

bool ServiceOperations::Start()
{
    if (!CloseAllIdleProjects())
        return false;
    if (Connected<BatchSession>().IsActive())
        return Refuse(text::BatchSessionStillActive);
    Connected<BatchSession>().Unload();
    if (!CheckInstalled())
        return false;

    ReleaseForService();
    const bool asked = Check(m_unit.Start(), "StartService");
    if (!asked || !WaitForState(State::Running, StartAttempts)) {
        // A service that is merely slow has the folder by now, and keeps it.
        TakeBack();
        return asked && Refuse(text::ServiceNotRunning);
    }
    EnterServiceConfigurationMode();
    if (DAView* manager = FindManagerWindow())
        manager->SetServer(LocalServiceConnection);
    Record(AuditAction::ServiceStarted);
    return true;
}

bool ServiceOperations::EndService(ServiceUnit::Result (ServiceUnit::*order)() const, const char* operation)
{
    if (!CheckInstalled() ||
        (ReadServiceStatus().sessionActive && AskQuestion(text::BatchSessionStillActive) != REQ_CONFIRMED))
        return false;
    if (m_unit.QueryServiceState() != State::Stopped) {
        LeaveService();
        TheCommandRegistry().Execute(Cmd::CloseAllProjects);
        Connected<RemoteClient>().ZClientDisconnectServer(LocalServiceConnection);
        if (!Check((m_unit.*order)(), operation))
            return false;
    }
    if (const DAView* manager = FindManagerWindow())
        manager->ParentFrame()->ForceClose();
    Connected<BatchSession>().Unload();
    return true;
}

bool ServiceOperations::Stop()
{
    if (!EndService(&ServiceUnit::Stop, "StopService"))
        return false;
    // A companion would connect to the service again while that ends.
    const ProgramMode mode = GetProgramMode();
    SetProgramMode(ProgramMode::Config);
    // It may also be running outside systemd.
    if (!WaitForState(State::Stopped, StopAttempts) || IsServiceConnectionOpen()) {
        SetProgramMode(mode);
        return Refuse(text::OperationFailed);
    }
    NoteStopped();
    return true;
}

void ServiceOperations::NoteStopped()
{
    SyncWithService();
    m_setFolderOwner(true);
    Record(AuditAction::ServiceStopped);
}

/// systemd tells the service that it will be back, so that it then goes on with what users had started.
bool ServiceOperations::Restart()
{
    if (!EndService(&ServiceUnit::Restart, "RestartService"))
        return false;
    SetProgramMode(ProgramMode::Config);
    // Until then the former one may still publish its status.
    const auto hasEnded = [this] { return !m_unit.WillStartAgain(); };
    const bool restarted = WaitUntil(hasEnded, StopAttempts) && WaitForState(State::Running, StartAttempts);
    if (!restarted && !IsServiceConnectionOpen()) {
        NoteStopped();
        return Refuse(text::ServiceNotRunning);
    }
    EnterServiceConfigurationMode();
    if (!restarted)
        return Refuse(text::OperationFailed);
    Record(AuditAction::ServiceStopped);
    Record(AuditAction::ServiceStarted);
    return true;
}

bool ServiceOperations::Uninstall()
{
    if (!CheckInstalled())
        return false;
    if (m_unit.QueryServiceState() != State::Stopped)
        return Refuse(text::ServiceStillRunning);
    if (!Check(m_unit.Uninstall(), "DeleteService"))
        return false;
    if (m_setFolderOwner(true)) {
        const bool hasLeftWork = !IsNormalMode();
        SetProgramMode(ProgramMode::Normal);
        LeaveService();
        Connected<MainWindow>().SetInfoText({}, 0);
        if (hasLeftWork)
            TakeBack();
    }
    Record(AuditAction::ServiceRemoved);
    return true;
}
