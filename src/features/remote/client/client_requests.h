#pragma once

#include "engine/acquisition/manager/manager_commands.h"
#include "engine/hooks/remote_commands.h"
#include "features/remote/client/zclient.h"
#include "features/remote/wire/payload_reader.h"
#include "features/remote/wire/remote_records.h"

// Single requests to a server. A reply that makes no sense counts as a failed request. GUI thread, unless said
// otherwise.

/// Sends a command and has `read` take its reply apart. Any thread.
template <class Read>
auto Ask(ZClient& client, int connection, ZServCommand command, const RemotePayload& request, Read read)
    -> std::optional<std::invoke_result_t<Read, PayloadReader&>>
{
    const std::optional<QByteArray> reply = client.ZClientSendCommand(connection, command, request);
    if (!reply)
        return std::nullopt;
    try {
        PayloadReader reader(*reply);
        return read(reader);
    } catch (const BadPayload&) {
        return std::nullopt;
    }
}

/// For the commands that are answered with four bytes.
std::optional<int> AskNumber(ZClient& client, int connection, ZServCommand command, const RemotePayload& request = {});
/// The logged-in user's name and ID, each with a line feed.
QString UserLines();
bool SendToServerOf(ZClient& client, const CProject& view, ZServMessage message, RemotePayload request = {});

/// Whether this computer's users are those of the server, if that insists on it. Nothing when it does not answer.
std::optional<bool> SharesUserAdministration(ZClient& client, int connection, bool needsLogin);
/// Any thread.
std::optional<bool> ZClientCheckProjectAccess(ZClient& client, int connection, const QUuid& projectGuid,
                                              const QString& userName, const QString& userId);
/// `NoConnection` asks every server.
RemoteProjectUse ZClientIsProjectInUseOnServer(ZClient& client, int connection, const QString& path, bool quiet);
std::optional<ManagedProjects> RequestRemoteStatus(ZClient& client, int connection);
QList<ServiceDeviceStatus> ZClientGetServiceDevices(ZClient& client);
bool ZClientAckAlarm(ZClient& client, const std::vector<ServerAlarmId>& alarms, const QString& comment);

void ZClientStartProjectSurveillance(ZClient& client, CProject& view);
void ZClientStopProjectSurveillance(ZClient& client, CProject& view);

enum class ServerFileResult {
    Failed,
    InUse,
    Missing,
    Loaded
};
/// Copies the file to `path`; with `reserve` nobody else gets it until it is sent back or released.
ServerFileResult ZClientGetServerFile(ZClient& client, const CProject& view, SharedFile file, const QString& path,
                                      bool reserve);
/// Without a file at `path` the server deletes its own.
bool ZClientPutServerFile(ZClient& client, const CProject& view, SharedFile file, const QString& path);
void ZClientReleaseServerFile(ZClient& client, const CProject& view, SharedFile file);

/// One entry of a folder on a server.
struct ServerFolderEntry {
    QString name = {};
    bool isFile = false;
    TimeValue modified = 0;
    std::int64_t size = 0;
};
struct ServerFolder {
    bool exists = false;
    std::vector<ServerFolderEntry> entries = {};
};
std::optional<ServerFolder> ListServerFolder(ZClient& client, int connection, const QString& folder, bool absolute);

struct ServerAnswer {
    ZClientMessage message;
    RemotePayload payload;
};
/// Keeps the windows alive until one of these answers comes. Nothing when the time is over, the link is lost or
/// `isWanted` says no.
std::optional<ServerAnswer> AwaitAnswer(ZClient& client, int connection, const QUuid& projectGuid,
                                        std::initializer_list<ZClientMessage> answers, double seconds,
                                        const std::function<bool()>& isWanted = {});
