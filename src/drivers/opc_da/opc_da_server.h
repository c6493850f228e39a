#pragma once

#include "drivers/opc_da/opc_da_library.h"
#include "drivers/opc_da/opc_da_settings.h"

#include <functional>
#include <memory>

/// The library that reaches the servers, loaded with the first call that finds it. Null without one. Any thread.
const ZelkOpcLibrary* OpcLibrary();

struct OPCServerListInfo {
    QString computer = {}; ///< Empty for this one.
    QString name = {};
    QString progId = {};
    QByteArray classId = {};

    /// For the user.
    QString Label() const;
};

/// By both ways in which servers register; one that uses both is listed twice. Waits.
std::vector<OPCServerListInfo> OPCListLocalServers();
std::vector<OPCServerListInfo> OPCListRemoteServers(const QString& computer);
/// Looks the class ID up where the list does not have it. Nothing when nobody knows it.
std::optional<OPCServerAccess> AccessTo(const OPCServerListInfo& server);

/// The connection to a server, from its creation to its release. One thread at a time, which waits for the server.
class OPCServer {
public:
    /// Asked again and again during a wait; false gives up. `isStarting` once the server is there, but does not run.
    using GoOn = std::function<bool(bool isStarting)>;

    /// Waits until the restart delay of the device's last one is over, and then until the server runs, a minute at
    /// most. Null after a failure.
    static std::unique_ptr<OPCServer> Create(int deviceIndex, const OPCServerAccess& access, const GoOn& goOn);
    /// The same for the user, who is told about the wait. GUI thread.
    static std::unique_ptr<OPCServer> CreateForUser(int deviceIndex, const OPCServerAccess& access);
    OPCServer(const OPCServer&) = delete;
    OPCServer& operator=(const OPCServer&) = delete;
    ~OPCServer();

    enum class State {
        Lost, ///< It does not answer.
        Suspended,
        Running
    };
    State GetState() const;

    const ZelkOpcLibrary& Library() const { return m_library; }
    ZelkOpcServer* Handle() const { return m_server; }

private:
    OPCServer(int deviceIndex, const ZelkOpcLibrary& library, ZelkOpcServer* server);

    const int m_deviceIndex;
    const ZelkOpcLibrary& m_library;
    ZelkOpcServer* const m_server;
};

/// A part of a server's address space.
struct OPCBranch {
    struct Leaf {
        QString name;
        QString itemId;
    };

    QString name;
    std::vector<OPCBranch> branches = {};
    std::vector<Leaf> leaves = {};
};

/// The whole address space; nothing when the server does not show it. Waits.
std::optional<OPCBranch> OPCBrowse(const OPCServer& server);
