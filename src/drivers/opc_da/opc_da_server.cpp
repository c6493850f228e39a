#include "drivers/opc_da/opc_da_server.h"

#include "common/busy.h"
#include "common/files/paths.h"
#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "drivers/opc_da/texts.h"
#include "platform/library.h"

#include <map>
#include <mutex>

namespace {

constexpr char LibraryFile[] = "OPCDA.so";
constexpr int RestartPollMilliseconds = 100;
constexpr int MaxStartPolls = 600;
/// Servers have been seen to offer a branch below itself.
constexpr int MaxBrowseDepth = 50;

std::mutex releaseMutex;
/// When a device's server was last released, by the steady clock.
std::map<int, double> releaseTimes;

bool IsRestartDelayOver(int deviceIndex, double restartDelay)
{
    const std::scoped_lock lock(releaseMutex);
    const auto released = releaseTimes.find(deviceIndex);
    return released == releaseTimes.end() || GetPerformanceSeconds() - released->second >= restartDelay;
}

void TraceFailure(const char* step, std::int32_t result)
{
    if (TraceLevel() != TraceLevelOff)
        WriteTraceFile(FormatBytes("%s: %x", step, result));
}

/// Lets a callback of the library run a function object.
template <class Function>
Function& Callee(void* context)
{
    return *static_cast<Function*>(context);
}

std::vector<OPCServerListInfo> ListServers(ZelkOpcList list, const QString& computer = {})
{
    std::vector<OPCServerListInfo> servers;
    const ZelkOpcLibrary* library = OpcLibrary();
    if (!library)
        return servers;
    auto add = [&](const ZelkOpcServerInfo& server) {
        const QString progId = server.prog_id;
        servers.push_back({computer, server.description ? QString(server.description) : progId, progId,
                           QByteArray(reinterpret_cast<const char*>(server.class_id), ZELK_OPC_CLASS_ID_SIZE)});
    };
    const QByteArray name = computer.toUtf8();
    library->list_servers(
        list, computer.isEmpty() ? nullptr : name.constData(),
        [](void* context, const ZelkOpcServerInfo* server) { Callee<decltype(add)>(context)(*server); }, &add);
    return servers;
}

class Browser {
public:
    explicit Browser(const OPCServer& server) : m_library(server.Library()), m_server(server.Handle()) {}

    bool IsPossible() const { return m_library.can_browse(m_server) >= 0; }

    /// Of the present position.
    void Fill(OPCBranch& branch, int depth = 0) const
    {
        auto addBranch = [&branch](const char* name, const char*) { branch.branches.push_back({name}); };
        List(false, addBranch);
        for (OPCBranch& below : branch.branches) {
            if (depth >= MaxBrowseDepth || m_library.change_position(m_server, below.name.toUtf8().constData()) < 0)
                continue;
            Fill(below, depth + 1);
            m_library.change_position(m_server, nullptr);
        }
        auto addLeaf = [&branch](const char* name, const char* itemId) { branch.leaves.push_back({name, itemId}); };
        List(true, addLeaf);
    }

private:
    template <class Function>
    void List(bool leaves, Function& add) const
    {
        m_library.browse(
            m_server, leaves,
            [](void* context, const char* name, const char* itemId) { Callee<Function>(context)(name, itemId); }, &add);
    }

    const ZelkOpcLibrary& m_library;
    ZelkOpcServer* const m_server;
};

} // namespace

const ZelkOpcLibrary* OpcLibrary()
{
    struct Loaded {
        platform::Library file;
        const ZelkOpcLibrary* functions = nullptr;
    };
    // By path. Never unloaded, since threads of its own may run in it.
    static std::map<QString, Loaded> libraries;
    static std::mutex mutex;
    const QString path = JoinPath(GetProgramFolders().program, LibraryFile);
    const std::scoped_lock lock(mutex);
    Loaded& library = libraries[path];
    if (library.functions)
        return library.functions;
    decltype(ZelkOpcDa)* entry = nullptr;
    if (!library.file.Load(path))
        WriteTrace(library.file.ErrorText(), "OPC");
    else if (!library.file.Resolve("ZelkOpcDa", entry) || !(library.functions = entry(ZELK_OPC_VERSION)))
        WriteLogLine(path + ": no library for this version of the program");
    return library.functions;
}

QString OPCServerListInfo::Label() const
{
    return computer.isEmpty() ? name : Format("%s (%s)", name, computer);
}

std::vector<OPCServerListInfo> OPCListLocalServers()
{
    std::vector<OPCServerListInfo> servers = ListServers(ZELK_OPC_LOCAL);
    std::ranges::move(ListServers(ZELK_OPC_REGISTERED), std::back_inserter(servers));
    return servers;
}

std::vector<OPCServerListInfo> OPCListRemoteServers(const QString& computer)
{
    return ListServers(ZELK_OPC_REMOTE, computer);
}

std::optional<OPCServerAccess> AccessTo(const OPCServerListInfo& server)
{
    OPCServerAccess access{.serverName = server.name, .classId = server.classId, .remoteComputer = server.computer};
    access.flags.Assign(OPCServerFlag::Remote, !server.computer.isEmpty());
    if (access.classId != OPCServerAccess().classId)
        return access;
    const ZelkOpcLibrary* library = OpcLibrary();
    auto* classId = reinterpret_cast<std::uint8_t*>(access.classId.data());
    if (!library || library->find_class(server.progId.toUtf8().constData(), classId) < 0)
        return std::nullopt;
    return access;
}

std::unique_ptr<OPCServer> OPCServer::Create(int deviceIndex, const OPCServerAccess& access, const GoOn& goOn)
{
    const ZelkOpcLibrary* library = OpcLibrary();
    if (!library)
        return nullptr;
    while (!IsRestartDelayOver(deviceIndex, access.restartDelay)) {
        if (!goOn(false))
            return nullptr;
        SleepMilliseconds(RestartPollMilliseconds);
    }

    std::int32_t result = ZELK_OPC_OK;
    const QByteArray computer = access.remoteComputer.toUtf8();
    const bool isRemote = access.flags.Has(OPCServerFlag::Remote);
    ZelkOpcServer* handle = library->create_server(reinterpret_cast<const std::uint8_t*>(access.classId.constData()),
                                                   isRemote ? computer.constData() : nullptr, &result);
    if (!handle) {
        TraceFailure("OPC-Cannot create instance", result);
        return nullptr;
    }
    std::unique_ptr<OPCServer> server(new OPCServer(deviceIndex, *library, handle));
    for (int poll = 0; poll < MaxStartPolls && server->GetState() == State::Suspended; ++poll) {
        if (!goOn(true))
            return nullptr;
        SleepMilliseconds(RestartPollMilliseconds);
    }
    return server;
}

std::unique_ptr<OPCServer> OPCServer::CreateForUser(int deviceIndex, const OPCServerAccess& access)
{
    const WaitCursor waitCursor;
    std::optional<MessageWindow> window;
    return Create(deviceIndex, access, [&window](bool isStarting) {
        if (isStarting && !window)
            window.emplace(text::ZelkMessage, text::StartingOpcServer);
        if (isStarting)
            PumpOneMessage();
        return true;
    });
}

OPCServer::OPCServer(int deviceIndex, const ZelkOpcLibrary& library, ZelkOpcServer* server)
    : m_deviceIndex(deviceIndex), m_library(library), m_server(server)
{
}

OPCServer::~OPCServer()
{
    m_library.release_server(m_server);
    const std::scoped_lock lock(releaseMutex);
    releaseTimes[m_deviceIndex] = GetPerformanceSeconds();
}

OPCServer::State OPCServer::GetState() const
{
    std::int32_t state = 0;
    if (m_library.get_state(m_server, &state) < 0)
        return State::Lost;
    return state == ZELK_OPC_RUNNING ? State::Running : State::Suspended;
}

std::optional<OPCBranch> OPCBrowse(const OPCServer& server)
{
    const Browser browser(server);
    if (!browser.IsPossible())
        return std::nullopt;
    OPCBranch root;
    browser.Fill(root);
    return root;
}
