#pragma once

#include "engine/hooks/remote_messages.h"

#include <QStringList>

#include <memory>
#include <optional>
#include <vector>

class CProject;

enum class ServerLock {
    Release = 0,
    Take = 1,
    KeepAlive = 2,
    Break = 3
};

struct ServiceDeviceStatus {
    static constexpr int Measuring = 1;
    static constexpr int Held = 2; ///< suspended, but known to a running project by its place in the table

    int status = 0;
    int suspendMode = 0;      ///< a `SuspendMode`
    int lastStatus = 0;       ///< a `DeviceStatus`
    bool downloading = false; ///< an automatic download is in progress
    int gapCount = 0;
    int downloadProgress = 0;
};

/// What the menu commands ask of the server behind a remote view: `Connected<RemoteCommands>()`. Unconnected, no
/// server answers. GUI thread only.
class RemoteCommands {
public:
    virtual ~RemoteCommands() = default;

    virtual bool IsMeasuringOnServer(const CProject&) { return false; }
    virtual void NoteStoppedOnServer(CProject&) {}
    /// Whether the server's recorded data can be read from here.
    virtual bool HasLocalDataFolder(const CProject&) { return false; }
    /// Waits for the answer. True when the server has started the measurement or the test.
    virtual bool StartRemoteMeasurement(CProject&, bool /*test*/) { return false; }
    /// False when somebody else holds the project; nothing when the server could not be asked.
    virtual std::optional<bool> ZClientUnlockProject(CProject&, ServerLock) { return std::nullopt; }
    /// By the newest status that the server has sent.
    virtual bool HasIdleServerProjects(int /*connection*/) { return false; }
    /// Lets the user choose a project of any server and opens it.
    virtual void SelectOnlineProject() {}
    /// Each name is that of a project file without its extension, perhaps with a ';' and more. Returns the views.
    virtual std::vector<std::shared_ptr<CProject>> OpenNamedProjects(int /*connection*/, const QStringList& /*names*/)
    {
        return {};
    }
    /// Lets the user choose the projects that this server, or the service, is to load.
    virtual void OnLoadProjectIntoServer(int /*connection*/) {}
    /// The project server reads that range of its device's memory into a project, whose view opens.
    virtual void ZClientDownloadServerProject(int /*device*/, const QString& /*path*/, double /*start*/, double /*end*/)
    {
    }

    // The service on this computer.
    /// In the order of the device table; empty without an answer.
    virtual QList<ServiceDeviceStatus> ZClientGetDeviceStatus() { return {}; }
    /// True when the request was delivered. The answer to a start is `ZCLIENT_MSG_SESSION_RESULT`.
    virtual bool LoadServiceSession(const QString& /*file*/) { return false; }
    virtual bool StartServiceSession(const QString& /*file*/) { return false; }
    virtual bool StopServiceSession(const QString& /*file*/, const QString& /*userName*/, const QString& /*userId*/)
    {
        return false;
    }
    virtual void ZClientSendUpdateTime(int /*seconds*/) {}
};
