#pragma once

#include <QString>

/// The windows that edit the programs of controllers, which lie above the drivers. Unconnected, none opens.
class PlcEditors {
public:
    virtual ~PlcEditors() = default;

    /// Shows a program that was archived when it was uploaded. GUI thread.
    virtual bool OpenBackup(const QString& /*path*/) { return false; }
};
