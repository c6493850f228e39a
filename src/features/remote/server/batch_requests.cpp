// The server's batch session.

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "common/format.h"
#include "common/log/log.h"
#include "common/numbers/crc16.h"
#include "common/strings/stored_text.h"
#include "common/time/clock.h"
#include "features/batch/session/batch_manager.h"
#include "features/remote/server/zserv_request.h"
#include "features/remote/wire/peer_path.h"
#include "features/remote/wire/remote_records.h"

namespace {

constexpr int BatchTraceCategory = 888;
constexpr int RemoteOrigin = 2;
constexpr double RefreshDelaySeconds = 1;

void OnGetSessionFileSize(ZServRequest& request)
{
    const auto session = TheBatchManager().Snapshot();
    request.ReplyNumber(session->active ? static_cast<std::int32_t>(GetFileSize64(session->file)) : 0);
}

void OnGetSessionFile(ZServRequest& request)
{
    TraceCategory(BatchTraceCategory, "ZSERV_CMD_GET_BATCH_SESSION_FILE1");
    if (const auto session = TheBatchManager().Snapshot(); session->active)
        request.ReplyCapped(ReadFileToBuffer(session->file));
    if (!request.reply.isEmpty())
        TraceCategory(BatchTraceCategory, "ZSERV_CMD_GET_BATCH_SESSION_FILE2");
}

void OnGetUnitState(ZServRequest& request)
{
    const auto session = TheBatchManager().Snapshot();
    RequireOfPeer(!session->active || request.header.p5 == AllUnits || session->HasUnit(request.header.p5));
    const QByteArray status = session->active ? session->GetUnitStatusText(request.header.p5) : QByteArray();
    request.reply = FormatBytes("%d\n", ComputeCrc16(status)) + status + '\0';
}

void OnGetUnitTimes(ZServRequest& request)
{
    const auto session = TheBatchManager().Snapshot();
    if (!session->HasUnit(request.header.p5))
        return;
    const BatchUnitInfo& unit = session->units[request.header.p5];
    request.reply = WireText(Format("%lf,%lf,0,0", unit.remoteEditTime, unit.remoteConfigurationTime));
}

void OnSetUnitTime(ZServRequest& request)
{
    const TimeValue time = request.header.p6 != 0 ? GetLocalTimeSeconds() : 0;
    TheBatchManager().ChangeUnit(request.header.p5, [=](BatchUnitInfo& unit) { unit.remoteEditTime = time; });
}

int ChooseBatch(const BatchSessionInfo& session, int unit, Flags<BatchChoice> choice)
{
    const int recording = session.GetRecordingBatchOfUnit(unit);
    if (choice.Has(BatchChoice::RunningFirst) && recording != NoBatch)
        return recording;
    const int waiting = session.GetWaitingBatchOfUnit(unit);
    return waiting != NoBatch || choice.Has(BatchChoice::OnlyWaiting) ? waiting : recording;
}

QString DescribeConfiguration(const BatchInfo& batch, int unit, int batchIndex, const BatchInputMask& mask)
{
    const auto inputs = static_cast<int>(std::ranges::count_if(mask.fields, &BatchMaskField::used));
    QString text = Format("1,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,%d,0,0,0,0\n%s\n%s\n", unit, batchIndex, batch.mask,
                          BatchFieldCount, batch.state, batch.mask, inputs, mask.numbering.used,
                          mask.numbering.autoIncrement, mask.forgetLastValues, mask.allFieldsRequired,
                          mask.numbering.resetAtMidnight, batch.batchText, batch.lotNumber);
    for (const BatchField& field : batch.fields)
        text += field.value + u'\n';
    for (int slot = 0; slot < BatchFieldCount; ++slot) {
        if (const BatchMaskField& field = mask.fields[slot]; field.used)
            text += Format("%d,%d,0\n", slot, static_cast<int>(field.choices.size())) + JoinLines(field.choices);
    }
    return text + JoinLines({mask.batchCaption, mask.numberCaption, mask.name, mask.directory, mask.presetText});
}

void OnPrepareBatchConfig(ZServRequest& request)
{
    constexpr int MaskShift = 16;
    TraceCategory(BatchTraceCategory, "ZSERV_CMD_PREPARE_BATCH_CONFIG1");
    const auto session = TheBatchManager().Snapshot();
    if (!session->active || request.header.replyCapacity == 0)
        return;
    const int unit = CheckedIndex(static_cast<std::uint16_t>(request.header.p5), std::ssize(session->units));
    const int batchIndex = ChooseBatch(*session, unit, Flags<BatchChoice>::FromRaw(request.header.p6));
    const std::optional<BatchInfo> batch =
        TheBatchManager().PrepareBatchConfig(unit, batchIndex, BatchConfigMode::Remote, request.header.p5 >> MaskShift);
    request.ReplyCapped(batch ? ToStoredText(DescribeConfiguration(*batch, unit, batchIndex, session->MaskOf(*batch)))
                              : "0,-1\n");
    TraceCategory(BatchTraceCategory, "ZSERV_CMD_PREPARE_BATCH_CONFIG2");
}

void OnConfigureBatch(ZServRequest& request)
{
    TraceCategory(BatchTraceCategory, "ZSERV_MSG_CONFIGURE_BATCH1");
    const auto session = TheBatchManager().Snapshot();
    if (!session->active)
        return;
    PayloadReader reader = request.Reader();
    int blocks = 0;
    int unit = 0;
    int inputs = 0;
    reader.Numbers(blocks, unit, inputs);
    if (!session->HasUnit(unit))
        return;
    const auto unlock = qScopeGuard([unit] {
        TheBatchManager().CancelBatchConfig(unit);
        TraceCategory(BatchTraceCategory, "ZSERV_MSG_CONFIGURE_BATCH2");
    });
    if (CheckedIndex(inputs, BatchFieldCount + 1) == 0)
        return;
    RequireOfPeer(session->units[unit].configuration != nullptr);
    BatchInfo batch = *session->units[unit].configuration;
    batch.batchText = reader.Line();
    batch.lotNumber = reader.Line();
    for (int slot = 0; slot < inputs; ++slot)
        batch.fields[slot].value = reader.Line();
    request.RequireRight({Right::SetupBatch, Right::StartBatch}, nullptr, reader.Line());
    RequireOfPeer(TheBatchManager().ConfigureBatch(unit, batch));
    request.Post({.code = MF_CMD_UPDATE_BCV, .value = unit, .dueTime = GetLocalTimeSeconds() + RefreshDelaySeconds});
}

void PostUnitCommand(const ZServRequest& request, int unit, MainFrameCommandInfo command)
{
    if (!TheBatchManager().HasUnit(unit))
        return;
    PayloadReader reader = request.Reader();
    for (QString* text : {&command.text1, &command.text2, &command.text3, &command.text4})
        *text = reader.Line(FieldMark);
    if (command.code == MF_CMD_BATCH_STOP && TheBatchManager().IsStopCertain(unit, command.text1))
        command.orderTime = GetLocalTimeSeconds();
    request.Post(command);
}

void OnStartBatch(ZServRequest& request)
{
    PostUnitCommand(request, request.header.p6,
                    {.code = MF_CMD_BATCH_START,
                     .value = StartOptionsOfRequest(request.header.p5),
                     .param2 = RemoteOrigin,
                     .param4 = request.header.p6});
}

void OnStopBatch(ZServRequest& request)
{
    PostUnitCommand(
        request, request.header.p5,
        {.code = MF_CMD_BATCH_STOP, .param2 = request.header.p6 | RemoteOrigin, .param4 = request.header.p5});
}

void OnUnitCommand(ZServRequest& request)
{
    PostUnitCommand(request, request.header.p5,
                    {.code = MF_CMD_BATCH_UNIT_CONFIG, .value = request.header.p5, .param2 = RemoteOrigin});
}

void OnLoadSession(ZServRequest& request)
{
    TheBatchManager().Load(RequiredPath(PeerPath(request.Text())));
}

void OnStartSession(ZServRequest& request)
{
    // It would replace the one whose batches are to go on.
    RequireOfPeer(!TheBatchManager().MayRestoreBatches());
    request.Post({.code = MF_CMD_LOAD_BATCH_SESSION, .text1 = RequiredPath(PeerPath(request.Text()))});
}

void OnStopSession(ZServRequest& request)
{
    request.RequireRight({Right::QuitSession}, nullptr, request.Text().section(u'\n', 1, 1));
    request.Post({.code = MF_CMD_BATCH_SESSION_COMMAND, .text1 = request.Text()});
}

} // namespace

void AddBatchRequests(RequestTable& table)
{
    using enum RequestHandler::Rule;
    table.Add(ZSERV_CMD_GET_BATCH_SESSION_FILE_SIZE, {OnGetSessionFileSize});
    table.Add(ZSERV_CMD_GET_BATCH_SESSION_FILE, {OnGetSessionFile});
    table.Add(ZSERV_CMD_PREPARE_BATCH_CONFIG, {OnPrepareBatchConfig, OnGuiThread});
    table.Add(ZSERV_CMD_GET_BATCH_UNIT_STATE, {OnGetUnitState, OnGuiThread});
    table.Add(ZSERV_CMD_GET_BATCH_UNIT_TIMES, {OnGetUnitTimes});
    table.Add(ZSERV_MSG_CONFIGURE_BATCH, {OnConfigureBatch, OnGuiThread});
    table.Add(ZSERV_MSG_START_BATCH, {OnStartBatch});
    table.Add(ZSERV_MSG_STOP_BATCH, {OnStopBatch});
    table.Add(ZSERV_MSG_BATCH_UNIT_COMMAND, {OnUnitCommand});
    table.Add(ZSERV_MSG_LOAD_BATCH_SESSION, {OnLoadSession, OnGuiThread | CompanionOnly});
    table.Add(ZSERV_MSG_START_BATCH_SESSION, {OnStartSession, CompanionOnly});
    table.Add(ZSERV_MSG_STOP_BATCH_SESSION, {OnStopSession, CompanionOnly});
    table.Add(ZSERV_MSG_SET_BATCH_UNIT_TIME, {OnSetUnitTime});
}
