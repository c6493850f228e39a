#include "features/remote/client/remote_batches.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/files/folders.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/log/service_message.h"
#include "common/numbers/crc16.h"
#include "common/prompts.h"
#include "common/strings/stored_text.h"
#include "common/system/program_state.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/interfaces/project_views.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/users/users.h"
#include "features/batch/batch_windows.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/texts.h"
#include "features/remote/client/client_requests.h"
#include "features/remote/client/online_projects.h"
#include "features/remote/client/server_operations.h"
#include "features/remote/texts.h"

namespace {

constexpr int StatusTries = 4;
constexpr int StatusPauseMilliseconds = 100;
constexpr int LongestSessionFile = 1'000'000;
constexpr int ClientTraceCategory = 1400;
constexpr double BarDelaySeconds = 2;
constexpr double SessionRetrySeconds = 2;

/// Empty when the server runs no session.
std::optional<QByteArray> ZClientGetBatchUnitState(ZClient& client, int connection, int unit)
{
    for (int tries = StatusTries; tries > 0; --tries) {
        const auto reply = client.ZClientSendCommand(connection, ZSERV_CMD_GET_BATCH_UNIT_STATE, {.value = unit});
        if (!reply)
            break;
        PayloadReader reader(*reply);
        const int crc = LeadingInt(reader.RawLine());
        if (const QByteArrayView status = BeforeZero(reader.Rest()); ComputeCrc16(status) == crc)
            return status.toByteArray();
        SleepMilliseconds(StatusPauseMilliseconds);
    }
    return std::nullopt;
}

QByteArray ZClientGetBatchSessionFile(ZClient& client, int connection)
{
    const int size = AskNumber(client, connection, ZSERV_CMD_GET_BATCH_SESSION_FILE_SIZE).value_or(0);
    if (size <= 0 || size > LongestSessionFile)
        return {};
    return client.ZClientSendCommand(connection, ZSERV_CMD_GET_BATCH_SESSION_FILE).value_or(QByteArray());
}

/// Nothing while somebody else edits the unit.
std::optional<BatchInfo> ReadPreparedBatch(PayloadReader& reply)
{
    const auto session = TheBatchManager().Snapshot();
    BatchInfo batch;
    bool prepared = false;
    int batchIndex = NoBatch;
    RequireOfPeer(ScanNumbers(reply.RawLine(), prepared, batch.unit, batchIndex, batch.mask) > 0);
    if (!prepared)
        return std::nullopt;
    batch.unitName = session->units[CheckedIndex(batch.unit, std::ssize(session->units))].name;
    session->masks[CheckedIndex(batch.mask, std::ssize(session->masks))].ApplyTo(batch);
    if (const BatchInfo* known =
            batchIndex >= 0 && batchIndex < std::ssize(session->batches) ? session->Batch(batchIndex) : nullptr)
        batch.state = known->state;
    batch.batchText = reply.Line();
    batch.offeredNumber = batch.lotNumber = reply.Line();
    for (BatchField& field : batch.fields)
        field.value = reply.Line();
    return batch;
}

QByteArray AcceptedInputs(const BatchInfo& batch)
{
    QString text = Format("1,%d,%d,0,0,0,0\n%s\n%s\n", batch.unit, BatchFieldCount, batch.batchText, batch.lotNumber);
    for (const BatchField& field : batch.fields)
        text += field.value + u'\n';
    return ToStoredText(text + UserLines());
}

QString ActorTexts()
{
    return GetCurrentUserName() + FieldMark + GetUserId() + FieldMark + FieldMark;
}

} // namespace

void RemoteBatches::SendUnitStatus(int unit, const QByteArray& statusText)
{
    Connected<RemoteServer>().ZServSendMessage(ZSERV_MSG_BM_UPDATE, {.value = unit, .text = statusText});
}

void RemoteBatches::SendSessionEnded()
{
    Connected<RemoteServer>().ZServSendMessage(ZSERV_MSG_BM_UPDATE, {.value = AllUnits, .extra = BatchSessionEnded});
}

bool RemoteBatches::EditInputs(int connection, int unit, unsigned choice)
{
    constexpr int MaskShift = 16;
    const auto prepare = [&](int mask) {
        const ServerPause pause(m_client);
        return Ask(m_client, connection, ZSERV_CMD_PREPARE_BATCH_CONFIG,
                   {.value = unit | mask << MaskShift, .extra = static_cast<int>(choice)}, ReadPreparedBatch);
    };
    const auto finish = [&](const QByteArray& text) {
        return m_client.ZClientSendMessage(connection, ZSERV_MSG_CONFIGURE_BATCH, {.text = text});
    };
    const QByteArray cancel = FormatBytes("0,%d,0", unit);
    const auto prepared = prepare(0);
    if (!prepared || !*prepared) {
        ServiceMessage(prepared ? text::UnitSetUpElsewhere : text::OperationFailed);
        return false;
    }
    BatchInfo batch = **prepared;
    if (Connected<BatchWindows>().AskBatchInputs(batch) != BatchInputResult::Accepted) {
        finish(cancel);
        return false;
    }
    // The server learns the mask only when it prepares the batch.
    const bool sameMask = batch.mask == (*prepared)->mask;
    const bool stored =
        (sameMask || (finish(cancel) && prepare(batch.mask).value_or(std::nullopt))) && finish(AcceptedInputs(batch));
    if (!stored)
        ServiceMessage(text::OperationFailed);
    return stored;
}

void RemoteBatches::ConfigureUnit(int connection, int unit)
{
    const auto session = TheBatchManager().Snapshot();
    BatchChoice choice = BatchChoice::OnlyWaiting;
    if (session->GetRunningBatchOfUnit(unit) != NoBatch && session->GetWaitingBatchOfUnit(unit) == NoBatch) {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkMessage, text::Action, text::ConfigBatch, text::AddNewBatch);
        if (answer == REQ_CANCEL)
            return;
        choice = answer == REQ_YES ? BatchChoice::RunningFirst : BatchChoice::OnlyWaiting;
    }
    EditInputs(connection, unit, static_cast<unsigned>(choice));
}

void RemoteBatches::StartBatch(int connection, int unit)
{
    const auto session = TheBatchManager().Snapshot();
    if (session->GetWaitingBatchOfUnit(unit) == NoBatch &&
        !EditInputs(connection, unit, static_cast<unsigned>(BatchChoice::OnlyWaiting)))
        return;
    const BatchUnitInfo& info = session->units[unit];
    StartRemoteMeasurement(m_client, {.code = ZSERV_MSG_START_BATCH,
                                      .connection = connection,
                                      .serverGuid = info.projectGuid,
                                      .path = info.projectName,
                                      .view = FindRemoteOnlineProject(info.projectGuid, connection),
                                      .batchUnit = unit,
                                      .extraText = ActorTexts()});
}

void RemoteBatches::StopBatch(int connection, int unit)
{
    if (!m_client.ZClientSendMessage(connection, ZSERV_MSG_STOP_BATCH,
                                     {.value = unit, .text = ToStoredText(ActorTexts())}))
        ServiceMessage(text::OperationFailed);
}

bool RemoteBatches::AttachSession(int connection)
{
    BatchManager& manager = TheBatchManager();
    const bool followsIt = manager.RemoteConnection() == connection;
    if (IsServiceClient())
        return followsIt || manager.AttachRemoteSession(manager.SessionFile(), connection);
    const QByteArray content = ZClientGetBatchSessionFile(m_client, connection);
    // The server may have begun another session while the link was down.
    if (followsIt && (content.isEmpty() || content == m_sessionFile))
        return true;
    const QString file = content.isEmpty() ? QString() : MakeTempFileName();
    const bool attached =
        !file.isEmpty() && WriteWholeFile(file, content) && manager.AttachRemoteSession(file, connection);
    RemoveFile(file);
    if (attached)
        m_sessionFile = content;
    return attached;
}

void RemoteBatches::ShowStatus(int connection, const QByteArray& status)
{
    BatchManager& manager = TheBatchManager();
    manager.HandleCommandText(status);
    OnlineLoad load{.only = connection, .flags = {OnlineLoadFlag::NoFailureMessage, OnlineLoadFlag::ListSilently}};
    const auto session = manager.Snapshot();
    for (const BatchUnitInfo& unit : session->units) {
        if (!unit.projectGuid.isNull() && !FindRemoteOnlineProject(unit.projectGuid, connection))
            load.guids.push_back(unit.projectGuid);
    }
    if (!load.guids.empty())
        ZClientLoadOnlineProject(m_client, load);
    manager.BindUnitProjects();
    manager.UpdateUnit(AllUnits);
}

bool RemoteBatches::ConnectToRemoteBatchSession(int connection)
{
    const bool followsIt = TheBatchManager().RemoteConnection() == connection;
    if (connection < 0 || TheBatchManager().IsActive())
        return false;
    m_client.ZClientConnectServers(ZClient::Report::Messages, connection);
    const std::optional<bool> sameUsers = SharesUserAdministration(m_client, connection, true);
    if (!sameUsers)
        TraceCategory(ClientTraceCategory, "ZClientGetUserAdministrationInfo failed");
    else if (!*sameUsers) {
        m_client.NoteOtherUsers(connection);
        ServiceMessageText(Format("%s:\n%s", ZClient::AddressOf(connection), text::OtherUserAdministration));
    }
    const auto status = sameUsers == true ? ZClientGetBatchUnitState(m_client, connection, AllUnits) : std::nullopt;
    if (followsIt && status && status->isEmpty()) {
        // It has ended while the link was down, or the server has only just been started again.
        TheBatchManager().ForgetRemoteBatches();
        // Another session may follow. A companion chooses that itself, and hears of the batches in it.
        if (!IsServiceClient())
            PostCommand({.code = MF_CMD_CONNECT_BATCH_SESSION, .dueTime = GetLocalTimeSeconds() + SessionRetrySeconds},
                        PostMode::UnlessQueued);
    }
    if (!status || status->isEmpty() || !AttachSession(connection))
        return false;
    WriteTrace("Session status received successfully", "###ConnectToRemoteBatchSession");
    ShowStatus(connection, *status);
    return true;
}

void RemoteBatches::OpenServerProject(int connection, const QUuid& projectGuid, int unitWord)
{
    constexpr int UnitMask = 0x0FFFFFFF;
    if (IsViewYetToClose(projectGuid, connection))
        return PostCommand({.code = MF_CMD_OPEN_ZSERV_PROJECT,
                            .value = connection,
                            .param2 = unitWord,
                            .projectGuid = projectGuid,
                            .dueTime = GetLocalTimeSeconds() + BusyViewRetrySeconds});
    const bool isNewOfUnit = unitWord == 0;
    Flags<OnlineLoadFlag> flags = OnlineLoadFlag::ListSilently;
    if (isNewOfUnit) // The user may be busy with something else.
        flags.Set({OnlineLoadFlag::NoFailureMessage, OnlineLoadFlag::Behind});
    const auto views = ZClientLoadOnlineProject(
        m_client, {.only = connection, .guids = {projectGuid}, .flags = flags, .audited = isNewOfUnit});
    // A server that still answers has closed it since, and for good.
    if (views.empty() && AskNumber(m_client, connection, ZSERV_CMD_GET_PROJECT_COUNT))
        m_client.CancelReopening(connection, projectGuid);
    BatchManager& manager = TheBatchManager();
    const int unit = (unitWord & UnitMask) - 1;
    if (!views.empty() && unitWord < 0 && manager.RemoteConnection() == connection && views.front()->batch.linked &&
        manager.HasUnit(unit)) {
        if (const auto former = manager.UnitProject(unit); former && former != views.front()) {
            former->batch = {};
            if (!HasUnsavedEdits(*former))
                CloseProject(*former);
            manager.ResetUnit(unit);
        }
        manager.SetUnitProject(*views.front(), unit, true);
        ShowStatus(connection, ZClientGetBatchUnitState(m_client, connection, AllUnits).value_or(QByteArray()));
    } else if (isNewOfUnit) {
        manager.BindUnitProjects();
    }
    Connected<ProjectViews>().ScheduleControlBarUpdate(BarDelaySeconds);
}
