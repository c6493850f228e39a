#pragma once

#include "engine/hooks/remote_messages.h"

#include <map>
#include <memory>

class CProject;

/// A project as a client knows it, from which it makes a configuration.
struct ClientsProject {
    QByteArray file; ///< as it has loaded or changed it; empty when that is not known
    /// What it has been told since of alarm levels, by channel number and level.
    std::map<std::pair<int, int>, QByteArray> levels;
    QByteArray channelTexts = {}; ///< the last message about them since; empty for none
};

/// The clients that watch this instance. Unconnected, there are none. Any thread.
class RemoteServer {
public:
    static constexpr int NoClient = -1;

    virtual ~RemoteServer() = default;

    /// The client's number, or NoClient when it has gone.
    virtual int ZServFindClient(RemoteRequester /*requester*/) { return NoClient; }
    /// The desktop program beside a service, which has the same files.
    virtual bool IsCompanion(RemoteRequester /*requester*/) { return false; }
    /// Null when the client has gone. GUI thread.
    virtual std::shared_ptr<ClientsProject> ProjectOf(RemoteRequester /*requester*/, const QUuid& /*project*/)
    {
        return nullptr;
    }

    /// False for an unknown client.
    virtual bool ZServSendToClient(int /*client*/, ZClientMessage, const RemotePayload& = {}) { return false; }
    /// To every client, the desktop companions of a service among them.
    virtual void ZServSendMessage(ZClientMessage, const RemotePayload& = {}) {}

    /// To the clients that watch the project. The payload's GUID is filled in.
    virtual void ZServNotifyProjectClients(const CProject&, ZClientMessage, const RemotePayload& = {},
                                           int /*excludedClient*/ = NoClient)
    {
    }
    virtual void ZServNotifyConfigChanged(const CProject&, int /*excludedClient*/ = NoClient) {}
    virtual void ZServNotifyProjectClosed(const CProject&, int /*excludedClient*/ = NoClient) {}
    /// Ends every client's online transfer of a project that leaves the running ones.
    virtual void StopOnline(const QUuid& /*projectGuid*/) {}

    // Marks for the next transfer to the clients; cheap enough for every scan.
    virtual void MarkNewData(const CProject&) {}
    virtual void MarkAlarmListChanged() {}
    virtual void MarkOutputsChanged() {}
    /// Sends the project's `alarms.changedLevels` and forgets them. GUI thread, on every tick.
    virtual void SendAlarmSettingChanges(CProject&) {}

    /// Keeps the client threads away from the projects until the matching ResumeClientThreads.
    virtual void SuspendClientThreads() {}
    virtual void ResumeClientThreads() {}

    // The life of the server. GUI thread.
    /// Only when the settings enable the server.
    virtual void StartListener() {}
    virtual void StopListener() {}
    /// Tells every client that the program ends, and waits at most this long for each.
    virtual void ZServSendShutdownMessage(double /*secondsPerClient*/) {}
    /// Carries out one queued acknowledgement of a client.
    virtual void ZServApplyRemoteAcknowledgements() {}
};
