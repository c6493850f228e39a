#pragma once

#include <QByteArray>

/// The batch manager's calls to other instances: `Connected<BatchRemoteLink>()`. Unconnected, there are none.
/// GUI thread only.
class BatchRemoteLink {
public:
    virtual ~BatchRemoteLink() = default;

    // For a session that runs here: to the clients that show it.
    /// A client hands the text to `BatchManager::HandleCommandText`.
    virtual void SendUnitStatus(int /*unit*/, const QByteArray& /*statusText*/) {}
    virtual void SendSessionEnded() {}

    // For a session that runs on that server: the buttons of the control window. The rights were checked here.
    virtual void ConfigureUnit(int /*connection*/, int /*unit*/) {}
    virtual void StartBatch(int /*connection*/, int /*unit*/) {}
    virtual void StopBatch(int /*connection*/, int /*unit*/) {}
};
