#pragma once

#include "engine/hooks/remote_messages.h"

#include <QString>

#include <optional>

class CProject;

/// What a server knows of a project name.
enum class RemoteProjectUse {
    Unused,
    Loaded,
    Measuring,
};

/// What came of asking a server for a file.
enum class ServerFile {
    Failed,
    Unchanged,
    Missing,
    Loaded,
};

/// The answer of the service to a request about a device.
struct ServiceAnswer {
    int value = 0;
    int extra = 0;
};

/// An alarm of a server's project.
struct RemoteAlarmState {
    int connection = NoConnection;
    QUuid projectGuid = {};
    int alarmId = 0;
    bool active = false;
    bool acknowledged = false;
};

/// The links to remote servers, and to the service on this computer. Unconnected, there are none. Any thread.
class RemoteClient {
public:
    virtual ~RemoteClient() = default;

    /// Whether the service runs on this computer, with this instance as its desktop.
    virtual bool IsServiceConnectionOpen() { return false; }
    /// The same, and the link to it is up.
    virtual bool IsCompanionConnected() { return false; }
    /// Whether the link to that configured server is up.
    virtual bool IsServerConnected(int /*connection*/) { return false; }
    /// The server on which this instance opens its projects, or NoConnection.
    virtual int ProjectServerConnection() { return NoConnection; }

    /// True when the message was delivered.
    virtual bool ZClientSendMessage(int /*connection*/, ZServMessage, const RemotePayload& = {}) { return false; }
    /// The reply, a text without its closing zero; nothing when the request failed.
    virtual std::optional<QByteArray> ZClientSendCommand(int /*connection*/, ZServCommand, const RemotePayload& = {})
    {
        return std::nullopt;
    }
    /// Sends the message to the service and waits for its answer; empty when none came in time.
    virtual std::optional<ServiceAnswer> AskService(ZServMessage, const RemotePayload&, double /*timeoutSeconds*/)
    {
        return std::nullopt;
    }
    /// Takes the first received message of that kind about that project, or with a null GUID any, out of the inbox.
    virtual std::optional<RemotePayload> ZClientTakeMessage(const QUuid& /*projectGuid*/, ZClientMessage)
    {
        return std::nullopt;
    }

    /// Unless quiet, a project in use is reported to the user.
    virtual RemoteProjectUse ZClientIsProjectInUseOnServer(int /*connection*/, const QString& /*path*/, bool /*quiet*/)
    {
        return RemoteProjectUse::Unused;
    }
    /// Empty when the server could not be asked.
    virtual std::optional<bool> CheckRemoteProjectAccess(int /*connection*/, const QUuid& /*projectGuid*/,
                                                         const QString& /*userName*/, const QString& /*userId*/)
    {
        return std::nullopt;
    }

    /// Opens a server's project as a remote view. GUI thread.
    virtual bool ZClientLoadOnlineProject(int /*connection*/, const QUuid& /*projectGuid*/) { return false; }

    /// The application leaves the service's devices unlocked while it works with them.
    virtual bool AreDeviceLocksOff() { return false; }

    // For remote views.
    /// As the server last reported it; false for an unknown connection or name.
    virtual bool IsRemoteDigitalOutputSet(int /*connection*/, const QString& /*name*/) { return false; }
    virtual void ZClientStartProjectSurveillance(CProject&) {}
    virtual void ZClientStopProjectSurveillance(CProject&) {}
    /// Starts the surveillance unless it runs.
    virtual void EnsureRemoteProjectSurveillance(CProject&) {}
    /// Copies the server's channel-event file to `path`, unless the view has it already.
    virtual ServerFile LoadChannelEventFile(CProject&, const QString& /*path*/) { return ServerFile::Failed; }
    /// True when the server got the event-log entry.
    virtual bool ZClientLogEvent(int /*connection*/, const QUuid& /*projectGuid*/, const QString& /*text*/)
    {
        return false;
    }

    // Configuring a server's project. GUI thread.
    /// Lets the user name a new project file on the server; empty when cancelled.
    virtual QString ChooseServerProjectName(int /*connection*/) { return {}; }

    // The connections. GUI thread.
    /// Connects one server, or all that are configured.
    virtual bool ZClientConnectServers(std::optional<int> /*connection*/ = std::nullopt) { return false; }
    /// Also asks for the servers' alarms. Unless forced, not within ten minutes of the last time.
    virtual void ZClientReconnectServers(bool /*force*/ = false) {}
    /// For the main tick: brings back connections that were lost.
    virtual void ZClientReconnectService() {}
    virtual void ZClientDisconnectServer(int /*connection*/) {}
    /// After a change of its address or tick in the list of servers.
    virtual void ReplaceServer(int /*connection*/) {}
    virtual void ZClientDisconnectAll() {}
    /// Where projects are made and opened; nothing until that has been chosen.
    virtual std::optional<int> ChosenProjectServer() { return std::nullopt; }
    virtual void SetProjectServerConnection(std::optional<int> /*connection*/) {}

    /// Of all servers, as last received.
    virtual std::vector<RemoteAlarmState> RemoteAlarms() { return {}; }
    /// True once for each alarm that is later than those seen of its project.
    virtual bool ZClientIsNewRemoteAlarm(const RemoteAlarmState&) { return false; }

    virtual void OpenServerProject(int /*connection*/, const QUuid& /*projectGuid*/, int /*batchFlags*/) {}
    virtual void OnServerProjectLost(int /*connection*/, const QUuid& /*projectGuid*/) {}
    virtual bool ConnectToRemoteBatchSession(int /*connection*/) { return false; }
};
