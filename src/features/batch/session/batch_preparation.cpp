// BatchManager: the inputs of a batch, from the user, a remote client or an external controller.

#include "common/connector.h"
#include "common/format.h"
#include "common/log/service_message.h"
#include "common/prompts.h"
#include "common/texts.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/hooks/plugin_hooks.h"
#include "engine/hooks/remote_server.h"
#include "engine/project/model/project.h"
#include "engine/settings/files/file_selection.h"
#include "engine/settings/users/rights.h"
#include "features/batch/batch_scripts.h"
#include "features/batch/batch_windows.h"
#include "features/batch/file/batch_paths.h"
#include "features/batch/session/batch_manager.h"
#include "features/batch/session/batch_remote_link.h"
#include "features/batch/texts.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double RemoteLockSeconds = 300;

bool IsLocked(const BatchUnitInfo& unit, TimeValue now)
{
    return unit.remoteConfigurationTime != 0 && std::fabs(now - unit.remoteConfigurationTime) < RemoteLockSeconds;
}

QString ComposeName(const BatchInfo& batch, TimeValue now)
{
    QStringList parts{batch.batchText.trimmed(), batch.lotNumber.trimmed()};
    if (parts.first().isEmpty())
        parts.first() = batch.unitName;
    if (batch.batchText.trimmed().isEmpty() && parts.last().isEmpty())
        parts.last() = ExpandTimePlaceholders(now, "$Y$M$D_$H$I$S");
    parts.removeAll(QString());
    return MakeBatchName(parts.join(u'_'));
}

/// A copy of that batch, or a new one.
std::optional<BatchInfo> MakeDraft(const BatchSessionInfo& session, int unit, int batchIndex, int mask)
{
    if (const BatchInfo* existing = session.Batch(batchIndex))
        return existing->unit == unit ? std::optional(*existing) : std::nullopt;
    const std::vector<int> available = session.MasksOfUnit(unit);
    if (!session.HasUnit(unit) || available.empty())
        return std::nullopt;
    BatchInfo batch;
    batch.guid = QUuid::createUuid();
    batch.unit = unit;
    batch.unitName = session.units[unit].name;
    batch.mask = std::ranges::count(available, mask) > 0 ? mask : available.front();
    session.MaskOf(batch).Preset(batch, GetLocalTimeSeconds());
    batch.offeredNumber = batch.lotNumber;
    return batch;
}

void TakeControllerInputs(const BatchUnitRequest& request, BatchInfo& batch)
{
    if (request.changeTime == 0)
        return;
    if (!request.batchName.isEmpty())
        batch.batchText = request.batchName;
    if (!request.batchNumber.isEmpty())
        batch.lotNumber = request.batchNumber;
    for (int index = 0; index < BatchUnitRequest::InputCount; ++index) {
        if (batch.fields[index].used)
            batch.fields[index].value = request.inputs[index];
    }
}

void DropWaitingBatch(BatchSessionInfo& session, int unit)
{
    const int index = session.GetWaitingBatchOfUnit(unit);
    if (index == NoBatch)
        return;
    const BatchInfo& batch = session.batches[index];
    if (batch.mask >= 0 && batch.mask < std::ssize(session.masks))
        session.masks[batch.mask].TakeNumberBack(batch.lotNumber);
    session.batches.erase(session.batches.begin() + index);
}

/// The batch that was edited may have started meanwhile; one that has ended is not prepared again.
bool StoreInputs(BatchSessionInfo& session, int unit, const BatchInfo& edited, TimeValue now)
{
    if (edited.mask < 0 || edited.mask >= std::ssize(session.masks))
        return false;
    BatchInputMask& mask = session.masks[edited.mask];
    auto stored = std::ranges::find(session.batches, edited.guid, &BatchInfo::guid);
    const bool isNew = stored == session.batches.end();
    if (mask.FindMissingInput(edited) || (isNew && edited.state != BatchState::None))
        return false;
    QString number = edited.lotNumber;
    if (isNew) {
        // Another unit may have taken the offered number while this one was being edited.
        if (mask.numbering.used && mask.numbering.autoIncrement && number == edited.offeredNumber)
            number = mask.GetNextBatchNumber(now);
        DropWaitingBatch(session, unit);
        stored = session.batches.insert(session.batches.end(), edited);
        stored->unit = unit;
        stored->state = BatchState::Prepared;
    }
    const bool isNewNumber = isNew || stored->lotNumber != number || stored->mask != edited.mask;
    stored->mask = edited.mask;
    stored->batchText = edited.batchText;
    stored->lotNumber = number;
    stored->fields = edited.fields;
    stored->name = ComposeName(*stored, now);
    mask.ApplyTo(*stored);
    const BatchNumbering numbering = mask.numbering;
    mask.Remember(*stored, now);
    if (!isNewNumber)
        mask.numbering = numbering;
    return true;
}

BatchActor ActorOf(const BatchRequest& request)
{
    return {true, request.texts.value(0), request.texts.value(1)};
}

} // namespace

std::optional<BatchInfo> BatchManager::PrepareBatchConfig(int unit, int batchIndex, BatchConfigMode mode, int mask)
{
    const TimeValue now = GetLocalTimeSeconds();
    std::optional<BatchInfo> draft;
    bool locked = false;
    Change([&](BatchSessionInfo& session) {
        locked = session.HasUnit(unit) && IsLocked(session.units[unit], now);
        draft = session.active && !locked ? MakeDraft(session, unit, batchIndex, mask) : std::nullopt;
        if (!draft)
            return;
        session.units[unit].configuration = std::make_shared<const BatchInfo>(*draft);
        if (mode == BatchConfigMode::Remote)
            session.units[unit].remoteConfigurationTime = now;
    });
    if (locked && mode == BatchConfigMode::Local)
        ServiceMessage(text::UnitSetUpElsewhere);
    return draft;
}

bool BatchManager::ConfigureBatch(int unit, const BatchInfo& edited)
{
    bool stored = false;
    Change([&](BatchSessionInfo& session) {
        if (!session.active || !session.HasUnit(unit))
            return;
        stored = StoreInputs(session, unit, edited, GetLocalTimeSeconds());
        BatchUnitInfo& info = session.units[unit];
        info.remoteConfigurationTime = 0;
        info.configuration.reset();
        if (stored) {
            info.request.requestTime = 0;
            info.inputsChanged = true;
        }
    });
    if (stored)
        m_masksChanged = m_changed = true;
    return stored;
}

void BatchManager::CancelBatchConfig(int unit)
{
    ChangeUnit(unit, [](BatchUnitInfo& info) {
        info.remoteConfigurationTime = 0;
        info.configuration.reset();
    });
}

BatchPrepareResult BatchManager::EditBatch(int unit, int batchIndex)
{
    std::optional<BatchInfo> draft = PrepareBatchConfig(unit, batchIndex, BatchConfigMode::Local);
    const std::shared_ptr<CProject> project = UnitProject(unit);
    if (!draft || !project)
        return BatchPrepareResult::Cancelled;
    const std::array numbers{unit, draft->mask};
    Connected<PluginHooks>().ConfigBatch(*project, numbers);
    const BatchInputResult answer = Connected<BatchWindows>().AskBatchInputs(*draft);
    const auto session = Snapshot();
    if (answer == BatchInputResult::RunConfigurationScript && session->HasUnit(unit))
        RunBatchScript(session->units[unit].configurationScript, UnitConfigurationScriptKind, *project, *draft);
    if (answer != BatchInputResult::Accepted)
        return BatchPrepareResult::Cancelled;
    return ConfigureBatch(unit, *draft) ? BatchPrepareResult::Prepared : BatchPrepareResult::Failed;
}

BatchPrepareResult BatchManager::PrepareBatch(int unit, const BatchActor& actor, const QString& batchText)
{
    const std::shared_ptr<CProject> project = ActiveProject(unit);
    if (!project || !MayAct(unit, Right::SetupBatch, actor))
        return BatchPrepareResult::Failed;
    return TakeInputs(*project, unit, actor, batchText);
}

BatchPrepareResult BatchManager::TakeInputs(CProject& project, int unit, const BatchActor& actor,
                                            const QString& batchText)
{
    const auto session = Snapshot();
    const int waiting = session->GetWaitingBatchOfUnit(unit);
    const BatchUnitRequest& request = session->units[unit].request.OfNextBatch();
    std::optional<BatchInfo> draft = MakeDraft(*session, unit, waiting, request.mask);
    if (!draft) {
        Refuse(unit, "No input mask is available for this unit.", actor);
        return BatchPrepareResult::Failed;
    }
    if (!actor.silent)
        return EditBatch(unit, waiting);

    TakeControllerInputs(request, *draft);
    if (!batchText.isEmpty())
        draft->batchText = batchText;
    if (waiting == NoBatch) {
        std::array numbers{unit, draft->mask, draft->lotNumber.toInt()};
        Connected<PluginHooks>().DLLNewAutoBatch(project, numbers);
        if (numbers.back() != draft->lotNumber.toInt())
            draft->lotNumber = QString::number(numbers.back());
    }
    if (const std::optional<QString> missing = session->MaskOf(*draft).FindMissingInput(*draft)) {
        Refuse(unit, Format("The input \"%s\" is missing or not valid.", *missing), actor);
        return BatchPrepareResult::Failed;
    }
    if (!ConfigureBatch(unit, *draft))
        return BatchPrepareResult::Failed;
    ChangeUnit(unit, [&request](BatchUnitInfo& info) {
        if (info.request.changeTime != request.changeTime)
            return;
        info.request.changeTime = 0;
        info.request.batchNumber.clear();
    });
    return BatchPrepareResult::Prepared;
}

void BatchManager::ConfigureUnitBatch(int unit)
{
    const auto session = Snapshot();
    if (!session->HasUnit(unit) || !MayAct(unit, Right::SetupBatch, {}))
        return;
    if (session->remoteConnection)
        return Connected<BatchRemoteLink>().ConfigureUnit(*session->remoteConnection, unit);
    if (session->active && !UnitProject(unit)) {
        const QString path = SelectProjectFileToOpen();
        if (path.isEmpty())
            return;
        if (!OpenUnitProject(unit, path))
            return Refuse(unit, LoadResourceText(text::CannotStartUnitProject), {});
        m_masksChanged = true;
    }
    if (session->GetRunningBatchOfUnit(unit) != NoBatch && session->GetWaitingBatchOfUnit(unit) == NoBatch) {
        const RequestResult answer =
            ShowRequestDialog(text::ZelkMessage, text::Action, text::ConfigBatch, text::AddNewBatch);
        if (const int running = Snapshot()->GetRunningBatchOfUnit(unit); answer == REQ_YES && running != NoBatch)
            EditBatch(unit, running);
        if (answer != REQ_NO)
            return;
    }
    PrepareBatch(unit, {});
}

bool BatchManager::RemoveUnitBatch(int unit)
{
    if (Snapshot()->GetWaitingBatchOfUnit(unit) == NoBatch)
        return false;
    Change([unit](BatchSessionInfo& session) { DropWaitingBatch(session, unit); });
    m_masksChanged = true;
    return true;
}

void BatchManager::ConfigureUnit(const BatchRequest& request)
{
    PrepareBatch(request.unit, ActorOf(request));
}

void BatchManager::PrepareWaitingBatch(int unit, const QString& userName, const QString& userId)
{
    PrepareBatch(unit, {true, userName, userId});
}

void BatchManager::StartRequestedBatch(const BatchRequest& request)
{
    if (request.client != RemoteServer::NoClient && m_busyUnits.contains(request.unit))
        Refuse(request.unit, "Somebody is working this unit at the server. Its inputs may be open there.",
               ActorOf(request));
    else
        StartBatch(request.unit, ActorOf(request));
    const auto session = Snapshot();
    const bool refused = !session->remoteConnection && session->GetRunningBatchOfUnit(request.unit) == NoBatch;
    // Also after a refusal, or the controller would wait for ever.
    ChangeUnit(request.unit, [&](BatchUnitInfo& info) {
        auto& starts = info.request.starts;
        if (starts.empty() || request.client != RemoteServer::NoClient)
            return;
        starts.erase(starts.begin());
        if (refused)
            info.request.startResult = BatchRequestResult::Refused;
    });
}

void BatchManager::StopRequestedBatch(const BatchRequest& request)
{
    StopBatch(request.unit, ActorOf(request));
}
