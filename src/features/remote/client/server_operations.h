#pragma once

#include "engine/hooks/remote_messages.h"

#include <QStringList>

#include <memory>

// Commands that a server carries out while the user waits. GUI thread.

class CProject;
class ZClient;

struct RemoteStartRequest {
    ZServMessage code = ZSERV_MSG_START_PROJECT; ///< or a test, or a batch
    int connection = NoConnection;
    QUuid serverGuid = {};
    QString path = {};
    std::shared_ptr<CProject> view = {}; ///< if one is open
    int batchUnit = 0;
    QString extraText = QStringLiteral("0\n");
};

/// Asks the user about devices that stand in the way, and reports a failure. True when the server has started.
bool StartRemoteMeasurement(ZClient& client, const RemoteStartRequest& request);

/// The GUID under which the server has the project; null, after a message, when it could not load it. With `openView`
/// its view follows.
QUuid LoadIntoServer(ZClient& client, int connection, const QString& path, bool openView);

/// The projects that the companion's user has chosen for the service.
class ServerLoadQueue {
public:
    explicit ServerLoadQueue(ZClient& client) : m_client(client) {}

    /// Leaves out those that the service has already. A single one is loaded at once, and opens here too.
    void Load(const QStringList& paths);
    /// For the main tick: sends one each second.
    void SendNextServerLoadRequest();

private:
    ZClient& m_client;
    QStringList m_paths;
    double m_nextTime = 0;
    bool m_sending = false;
};
