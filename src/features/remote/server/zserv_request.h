#pragma once

#include "engine/project/queues/command_queue.h"
#include "engine/settings/users/rights.h"
#include "features/remote/server/zserv_connection_info.h"
#include "features/remote/wire/payload_reader.h"
#include "features/remote/wire/remote_frame.h"

#include <map>

class ZServModule;

inline constexpr int RequestFailed = 1;

/// One request of a client, and its reply. A handler that throws has it answered with `RequestFailed`.
struct ZServRequest {
    ZServModule& server;
    std::shared_ptr<ZServConnectionInfo> client;
    RemoteFrameHeader header;
    QByteArray payload;

    int result = 0;
    int valueA = 0;
    int valueB = 0;
    QByteArray reply = {};

    PayloadReader Reader() const { return PayloadReader(payload); }
    QString Text() const { return Reader().Text(); }
    /// Null when it is not open.
    std::shared_ptr<CProject> Project() const;
    /// The same, but then the request fails.
    std::shared_ptr<CProject> RequiredProject() const;
    /// Fails the request unless the client's user holds one of the rights here.
    void RequireRight(std::initializer_list<Right> rights, const CProject* project, const QString& userName) const;
    /// `p5`, which must name a device.
    int Device() const;

    /// As much as the client has room for.
    void ReplyCapped(const QByteArray& bytes) { reply = bytes.left(header.replyCapacity); }
    /// For a list that is not to be cut within an entry. False when the client has no room for this one.
    bool AppendIfFits(QByteArray& list, const QByteArray& entry) const;
    void ReplyNumber(std::int32_t number);
    /// Hands work to the main tick, which answers this client. The request fails when too much is waiting there.
    void Post(MainFrameCommandInfo command) const;
};

struct RequestHandler {
    enum Rule : unsigned {
        OnGuiThread = 0x1,
        CompanionOnly = 0x2, ///< from this computer only
        CarriesFile = 0x4,   ///< its payload may be long
    };

    void (*handle)(ZServRequest&) = nullptr;
    unsigned rules = 0;
};

class RequestTable {
public:
    void Add(ZServCommand code, RequestHandler handler) { m_handlers[static_cast<int>(code)] = handler; }
    void Add(ZServMessage code, RequestHandler handler) { m_handlers[static_cast<int>(code)] = handler; }
    /// Null for a code that is not in use.
    const RequestHandler* Find(std::uint32_t code) const;

private:
    std::map<std::uint32_t, RequestHandler> m_handlers;
};

/// Of all the families below.
const RequestTable& TheRequestTable();

void AddLinkRequests(RequestTable& table);
void AddProjectRequests(RequestTable& table);
void AddFileRequests(RequestTable& table);
void AddAlarmRequests(RequestTable& table);
void AddDeviceRequests(RequestTable& table);
void AddProgramRequests(RequestTable& table);
void AddBatchRequests(RequestTable& table);

/// An open project of this instance, the running ones first; never the view of another server's. Any thread.
std::shared_ptr<CProject> ZServFindProject(const QUuid& guid);
/// Whether a client's user, with the directory groups that it states, holds one of the rights here. A refusal goes to
/// the message log. With a project on the GUI thread.
bool MayUserOfClient(std::initializer_list<Right> rights, const CProject* project, const QString& userName,
                     const LDAPUserInfo& directoryUser);
/// Whether a project file may be written there: no open project has that path, here or in another process. GUI thread.
bool IsFreeForProject(const QString& path);
/// The lines, each with its line feed.
QString JoinLines(const QStringList& lines);
/// The path that one of the checks of peer_path.h has let through; else the request fails.
QString RequiredPath(const std::optional<QString>& checked);
