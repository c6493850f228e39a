#pragma once

#include <QStringList>

class CProject;

/// The windows that the measurement engine asks or keeps up to date: `Connected<EngineViews>()`. Unconnected, there are
/// none and nobody consents. GUI thread.
class EngineViews {
public:
    virtual ~EngineViews() = default;

    /// The "Communication error" dialog, one line for each device. True: suspend them and start.
    virtual bool AskToSuspendDevices(const QStringList& /*devices*/, bool /*suspensionAllowed*/) { return false; }
    /// The list of running projects, or the state of one of them, has changed.
    virtual void RefreshRunningProjects() {}
    virtual void RefreshStatusBar() {}
};
