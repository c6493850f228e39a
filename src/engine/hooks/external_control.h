#pragma once

#include <QByteArray>

/// The server through which outside controllers start and stop projects and batches. Unconnected, none listens.
class ExternalControlServer {
public:
    virtual ~ExternalControlServer() = default;

    virtual void Start() {}
    virtual void Stop() {}
    /// A batch has started or ended on the unit. GUI thread.
    virtual void ResetEcsUnit(int /*unit*/) {}
    /// Queues the bytes for the controller whose write started the script that runs. GUI thread.
    virtual void ECSReply(const QByteArray&) {}
};
