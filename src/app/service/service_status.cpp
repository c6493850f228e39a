#include "app/service/service_status.h"

#include "app/core/main_window.h"
#include "app/core/network_servers.h"
#include "app/core/texts.h"
#include "common/connector.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/strings/stored_text.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/batch_session.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_commands.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/settings/startup/instance_folders.h"
#include "engine/settings/startup/last_settings.h"
#include "platform/path_mapper.h"
#include "platform/shared_text_block.h"

#include <QCryptographicHash>
#include <QDir>

#include <mutex>
#include <optional>

namespace {

constexpr double RefreshHoldSeconds = 2;
constexpr double RepeatMessageSeconds = 5;
constexpr Color Red = Rgb(255, 0, 0);
constexpr Color Green = Rgb(0, 255, 0);
constexpr Color Yellow = Rgb(255, 255, 0);

struct SessionState {
    bool active = false;
    int runningBatches = 0;
    QString file;

    bool operator==(const SessionState&) const = default;
};

struct Publisher {
    std::mutex lock;
    platform::SharedTextBlock block;
    platform::SharedTextBlock port;
    QString stateText;
    std::optional<SessionState> session; ///< as published
    QString lastMessage;
    double lastMessageTime = 0;
    double heldUntil = 0; ///< a refresh request stays readable until then
    QString latest;
    bool latestWritten = true;
};

Publisher& ThePublisher()
{
    static Publisher publisher;
    return publisher;
}

QString ConnectionName()
{
    return NameForWorkFolder("ZELKServiceConnection9");
}

/// Apart from the states, as some of them take the whole text.
QString PortName()
{
    return NameForWorkFolder("ZELKServicePort9");
}

void WriteWhenDue(Publisher& publisher)
{
    if (!publisher.latestWritten && GetPerformanceSeconds() >= publisher.heldUntil)
        publisher.latestWritten = publisher.block.Write(ToStoredText(publisher.latest));
}

SessionState ReadSessionState()
{
    const BatchSession& session = Connected<BatchSession>();
    return {session.IsActive(), session.RunningBatchCount(), session.SessionFile()};
}

void Publish(Publisher& publisher, const QString& message = {})
{
    if (!IsServiceMode())
        return;
    publisher.session = ReadSessionState();
    const auto& [active, runningBatches, file] = *publisher.session;
    publisher.latest = publisher.stateText + Format("\n%d,%d\n%s\n", active, runningBatches, file) + message + u'\n';
    publisher.latestWritten = false;
    WriteTrace(publisher.latest, "USM");
    WriteWhenDue(publisher);
}

bool HasMessageLine(ServiceState state)
{
    return state == ServiceState::StartProblem || state == ServiceState::StartingProject;
}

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

QString NameForWorkFolder(const QString& purpose)
{
    const QString folder = QDir(platform::MapPath(GetProgramFolders().work)).canonicalPath();
    return purpose + '-' + QCryptographicHash::hash(folder.toUtf8(), QCryptographicHash::Sha256).toHex().left(16);
}

void CreateServiceConnection()
{
    const std::scoped_lock lock(ThePublisher().lock);
    const bool created = ThePublisher().block.Create(ConnectionName());
    WriteTraceText(created ? QString("CreateFileMapping OK") : Format("CreateFileMapping Error=%d", errno));
}

void CloseServiceConnection()
{
    const std::scoped_lock lock(ThePublisher().lock);
    ThePublisher().block.Close();
    ThePublisher().port.Close();
}

void SetServiceStateText(const QString& text)
{
    Publisher& publisher = ThePublisher();
    const std::scoped_lock lock(publisher.lock);
    if (std::exchange(publisher.stateText, text) != text)
        Publish(publisher);
}

void SetServiceState(ServiceState state)
{
    SetServiceStateText(Format("%d", state));
}

void SetServiceMessageText(const QString& text)
{
    Publisher& publisher = ThePublisher();
    const std::scoped_lock lock(publisher.lock);
    const double now = GetPerformanceSeconds();
    if (text == publisher.lastMessage && now - publisher.lastMessageTime < RepeatMessageSeconds)
        return;
    publisher.lastMessage = text;
    publisher.lastMessageTime = now;
    Publish(publisher, text);
}

void PublishServiceStatus()
{
    const std::scoped_lock lock(ThePublisher().lock);
    Publish(ThePublisher());
}

void RequestCompanionRefresh()
{
    Publisher& publisher = ThePublisher();
    const std::scoped_lock lock(publisher.lock);
    if (!publisher.block.Write(FormatBytes("%d", ServiceState::Refresh)))
        return;
    publisher.heldUntil = GetPerformanceSeconds() + RefreshHoldSeconds;
    publisher.latestWritten = false;
}

void PublishServicePort(int port)
{
    if (!IsServiceMode())
        return;
    const std::scoped_lock lock(ThePublisher().lock);
    if (!ThePublisher().port.Create(PortName()) || !ThePublisher().port.Write(FormatBytes("%d", port)))
        WriteTraceText("The service's port could not be published.");
}

void FlushServiceStatus()
{
    const std::scoped_lock lock(ThePublisher().lock);
    if (ThePublisher().session && ThePublisher().session != ReadSessionState())
        Publish(ThePublisher());
    WriteWhenDue(ThePublisher());
}

bool IsServiceConnectionOpen()
{
    return platform::SharedTextBlock().Open(ConnectionName());
}

int ReadServicePort()
{
    platform::SharedTextBlock block;
    return block.Open(PortName()) ? block.Read().toInt() : 0;
}

ServiceStatus ReadServiceStatus()
{
    platform::SharedTextBlock block;
    if (!block.Open(ConnectionName()))
        return {};
    const QStringList lines = FromStoredText(block.Read()).split(u'\n');
    ServiceStatus status{.state = static_cast<ServiceState>(lines.value(0).toInt())};
    int line = 1;
    if (HasMessageLine(status.state))
        status.stateMessage = lines.value(line++);
    const QStringList session = lines.value(line++).split(u',');
    status.sessionActive = session.value(0).toInt() != 0;
    status.runningBatches = session.value(1).toInt();
    status.sessionFile = lines.value(line++);
    status.message = lines.value(line);
    return status;
}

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

void SyncDeviceStatusFromService()
{
    if (!IsServiceClient())
        return;
    const bool isRunning = IsServiceConnectionOpen();
    const QList<ServiceDeviceStatus> states =
        isRunning ? Connected<RemoteCommands>().ZClientGetDeviceStatus() : QList<ServiceDeviceStatus>(DeviceCount());
    for (int index = 0; index < DeviceCount() && index < states.size(); ++index) {
        const ServiceDeviceStatus& state = states[index];
        DeviceInterfaceData& device = GetDevice(index);
        device.serviceStatus = state.status;
        device.inUseSecondary = state.status == ServiceDeviceStatus::Measuring;
        if (!isRunning)
            continue;
        device.suspendAtStart = static_cast<SuspendMode>(state.suspendMode);
        device.lastStatus = static_cast<DeviceStatus>(state.lastStatus);
        device.gapActive = state.downloading;
        device.gapCount = state.gapCount;
        device.downloadProgress = state.downloadProgress;
    }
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
