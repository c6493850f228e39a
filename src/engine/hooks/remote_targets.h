#pragma once

#include "engine/settings/users/users.h"

#include <QStringList>
#include <QUuid>

// What the remote server passes on to features and drivers that it cannot include. GUI thread.

/// What a button or slider of a client's process screen does.
struct RemoteScreenAction {
    int kind = 0;
    float value = 0;
    QStringList lines = {}; ///< the names of outputs or registers, or a script and its argument
    LoginInfo user = {};    ///< who starts or stops a project, if the client says so
};

/// Unconnected, the server has no process screens.
class RemoteScreenActions {
public:
    virtual ~RemoteScreenActions() = default;

    virtual void ExecuteScreenAction(const RemoteScreenAction&, const QUuid& /*projectGuid*/) {}
};

/// Unconnected, no device talks OPC.
class OpcReconnection {
public:
    virtual ~OpcReconnection() = default;

    /// Starts the device's reconnection thread unless one runs.
    virtual void OPCStartReconnect(int /*device*/) {}
};
