#pragma once

#include "features/batch/session/batch_remote_link.h"

#include <QUuid>

class ZClient;

/// A batch session between the server on which it runs and the clients that show it. GUI thread.
class RemoteBatches final : public BatchRemoteLink {
public:
    explicit RemoteBatches(ZClient& client) : m_client(client) {}

    void SendUnitStatus(int unit, const QByteArray& statusText) override;
    void SendSessionEnded() override;
    void ConfigureUnit(int connection, int unit) override;
    void StartBatch(int connection, int unit) override;
    void StopBatch(int connection, int unit) override;

    /// True when the control window shows the server's running session.
    bool ConnectToRemoteBatchSession(int connection);
    /// Opens the view of a project that the server has opened, and gives it to its unit if it has one. Without a word,
    /// it is what a unit of the followed session has got since.
    void OpenServerProject(int connection, const QUuid& projectGuid, int unitWord);

private:
    bool EditInputs(int connection, int unit, unsigned choice);
    bool AttachSession(int connection);
    void ShowStatus(int connection, const QByteArray& status);

    ZClient& m_client;
    QByteArray m_sessionFile; ///< of the server's session that the control window shows
};
