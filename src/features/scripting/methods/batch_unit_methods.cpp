#include "features/scripting/methods/methods.h"

#include "common/connector.h"
#include "common/files/path_substitutions.h"
#include "common/strings/string_lists.h"
#include "engine/hooks/web_notifications.h"
#include "engine/project/file/follow_up_files.h"
#include "engine/project/file/recording_lock.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/lifecycle/project_lookup.h"
#include "engine/project/model/project.h"
#include "engine/project/queues/script_queue.h"
#include "engine/project/recording/reading/data_file_state.h"
#include "engine/project/runtime/runtime_support.h"
#include "features/batch/session/batch_manager.h"
#include "features/scripting/methods/script_texts.h"
#include "features/scripting/script_web_sessions.h"

namespace {

/// A parameter that takes the number of a unit of the batch session.
struct ScriptUnit {
    int index;
};

} // namespace

template <>
struct ScriptParameter<ScriptUnit> {
    static constexpr int Arguments = 1;
    static std::optional<ScriptUnit> Read(ScriptCall& call)
    {
        const int index = IndexOf(call.Next<int>());
        return TheBatchManager().HasUnit(index) ? std::optional(ScriptUnit{index}) : std::nullopt;
    }
};

namespace script {

namespace {

BatchManager& Manager()
{
    return TheBatchManager();
}

bool RunsForBrowser()
{
    return CurrentScript().context.kind == ScriptKind::WebPage;
}

/// A browser's user acts with his own rights.
BatchActor Actor()
{
    const auto user =
        RunsForBrowser() ? Connected<WebNotifications>().FindSessionUser(CurrentScript().context.text3) : std::nullopt;
    return {.silent = true, .userName = user ? user->name : QString(), .userId = user ? user->userId : QString()};
}

/// The one that runs comes first.
std::vector<BatchInfo> BatchesOf(ScriptUnit unit)
{
    const auto session = Manager().Snapshot();
    std::vector<BatchInfo> batches;
    for (const int index : session->GetUnitBatches(unit.index))
        batches.push_back(session->batches[index]);
    return batches;
}

bool BatchStart(ScriptUnit unit, int flags)
{
    constexpr int OnTheClock = 0x1;
    const std::shared_ptr<CProject> project = Manager().UnitProject(unit.index);
    if (!Manager().IsActive())
        return false;
    if (!project || !(flags & OnTheClock))
        return Manager().StartBatch(unit.index, Actor());
    {
        const ConfigurationLock lock(*project);
        project->settings.timeSync.enabled = true;
    }
    return Manager().StartBatch(unit.index, BatchActor{.silent = true});
}

void BatchStop(ScriptUnit unit, int)
{
    if (Manager().IsActive())
        Manager().StopBatch(unit.index, Actor());
}

void BatchRestart(ScriptUnit unit, int)
{
    const std::shared_ptr<CProject> project = Manager().UnitProject(unit.index);
    if (!project || Manager().Snapshot()->GetRunningBatchOfUnit(unit.index) == NoBatch)
        return;
    {
        const ConfigurationLock lock(*project);
        project->settings.timeSync.enabled = false;
    }
    Manager().RestartBatch(unit.index);
}

bool BatchFinishBatch(ScriptUnit unit, int)
{
    bool finished = false;
    Manager().Change([&](BatchSessionInfo& session) {
        const int running = session.GetRunningBatchOfUnit(unit.index);
        finished = running != NoBatch;
        if (finished)
            session.batches[running].state = BatchState::FinishedByScript;
    });
    return finished;
}

template <QString BatchInfo::*Field>
QString OfFirstBatch(ScriptUnit unit, int)
{
    const std::vector<BatchInfo> batches = BatchesOf(unit);
    return batches.empty() ? QString() : batches.front().*Field;
}

QString BatchGetUnitInfo(ScriptUnit unit, int line, int kind, int)
{
    constexpr int ValueKind = 2;
    const std::vector<BatchInfo> batches = BatchesOf(unit);
    if (batches.empty() || line < 1 || line > BatchFieldCount)
        return {};
    const BatchField& field = batches.front().fields[line - 1];
    return kind == ValueKind ? field.value : field.caption;
}

QString BatchGetUnitStatus(ScriptUnit unit, int)
{
    QStringList states;
    for (const BatchInfo& batch : BatchesOf(unit))
        states += QString::number(static_cast<int>(batch.state));
    return states.isEmpty() ? "0" : states.mid(0, 2).join(';');
}

QString BatchGetUnitProject(ScriptUnit unit)
{
    const std::shared_ptr<CProject> project = Manager().UnitProject(unit.index);
    return project ? project->files.path.Get() : QString();
}

std::vector<int> OtherUnitsWith(const CProject* project, int ownUnit)
{
    std::vector<int> units;
    for (int unit = 0; project && Manager().HasUnit(unit); ++unit) {
        if (unit != ownUnit && Manager().UnitProject(unit).get() == project)
            units.push_back(unit);
    }
    return units;
}

bool IsRecording(int unit)
{
    return Manager().Snapshot()->GetRecordingBatchOfUnit(unit) != NoBatch;
}

/// The data of a project go only once nothing records into them, and its last batch is filed.
bool RemoveOldFiles(const QString& path, CProject* loaded)
{
    if ((loaded && loaded->IsMeasuring()) || (!loaded && IsRecordedElsewhere(path)))
        return false;
    RemoveFollowUpFiles(path);
    if (loaded)
        UpdateDataFileInfo(*loaded);
    return true;
}

bool BatchSetUnitProject(ScriptUnit unit, const QString& file, const QString& batchText, const QString&, int flags)
{
    constexpr int WithoutOldFiles = 0x2;
    const QString path = ApplyPathSubstitutions(file);
    std::shared_ptr<CProject> project = FindLoadedProject(path);
    const std::vector<int> others = OtherUnitsWith(project.get(), unit.index);
    if (std::ranges::any_of(others, IsRecording))
        return false;

    if (IsRecording(unit.index) && !Manager().StopBatch(unit.index, Actor()))
        return false;
    Manager().RemoveUnitBatch(unit.index);
    for (const int other : others) {
        Manager().RemoveUnitBatch(other);
        Manager().ReleaseUnitProject(other);
    }
    if (flags & WithoutOldFiles) {
        if (project && Manager().UnitProject(unit.index) == project)
            Manager().ReleaseUnitProject(unit.index);
        if (!RemoveOldFiles(path, project.get()))
            return false;
    }
    if (!project) {
        if (RunsForBrowser())
            Connected<ScriptWebSessions>().AnnounceOpening(CurrentScript().context.text3, path);
        project = OpenProjectDocument(path);
    }
    if (!project || !Manager().SetUnitProject(*project, unit.index, false))
        return false;
    // Else both units want it when the session is started again.
    for (const int other : others)
        Manager().ChangeUnit(other, [](BatchUnitInfo& changed) { changed.projectName.clear(); });
    if (BatchesOf(unit).empty())
        Manager().PrepareBatch(unit.index, Actor(), DecodeWebText(batchText));
    Manager().UpdateUnit(unit.index);
    return !BatchesOf(unit).empty();
}

bool BatchSetUnitAction(CProject& project, int action, int)
{
    return project.batch.linked &&
           Manager().ChangeUnit(project.batch.unitIndex, [&](BatchUnitInfo& unit) { unit.action = action; });
}

enum class UnitTextFlag : int {
    SecondBatch = 0x1,
    Marked = 0x2,
    OfUnit = 0x4,
    Remove = 0x8,
};

bool ChangeTexts(std::vector<BatchTextInfo>& texts, const QString& text, Flags<UnitTextFlag> flags)
{
    const auto found = std::ranges::find(texts, text, &BatchTextInfo::text);
    const bool removes = flags.Has(UnitTextFlag::Remove);
    if (removes != (found != texts.end()))
        return false;
    if (removes)
        texts.erase(found);
    else
        texts.push_back({.caption = {}, .text = text, .marked = flags.Has(UnitTextFlag::Marked)});
    return true;
}

bool BatchSetUnitText(CProject& project, QString text, int bits)
{
    const auto flags = Flags<UnitTextFlag>::FromRaw(bits);
    const int unit = project.batch.unitIndex;
    if (!project.batch.linked)
        return false;
    text.replace('\n', ' ');
    if (flags.Has(UnitTextFlag::OfUnit))
        return Manager().ChangeUnit(unit, [&](BatchUnitInfo& changed) { changed.text = text; });
    bool changed = false;
    Manager().Change([&](BatchSessionInfo& session) {
        const std::vector<int> batches = session.GetUnitBatches(unit);
        const bool second = batches.size() > 1 && flags.Has(UnitTextFlag::SecondBatch);
        changed = !batches.empty() && ChangeTexts(session.batches[batches[second]].texts, text, flags);
    });
    return changed;
}

bool BatchSetConfigScript(ScriptUnit unit, const QString& caption, const QString& file, const QString&, int)
{
    return Manager().ChangeUnit(unit.index, [&](BatchUnitInfo& changed) {
        changed.configurationButtonCaption = caption;
        changed.configurationScript = file;
    });
}

bool BatchSetMaskSelectionList(const QString& maskName, int field, const QString& list, const QString&, int)
{
    if (!Manager().IsLoaded() || field < 1 || field > BatchFieldCount)
        return false;
    bool found = false;
    Manager().Change([&](BatchSessionInfo& session) {
        const auto mask = std::ranges::find_if(session.masks, [&](const BatchInputMask& candidate) {
            return candidate.name.compare(maskName, Qt::CaseInsensitive) == 0 && candidate.fields[field - 1].hasChoices;
        });
        found = mask != session.masks.end();
        if (found)
            mask->fields[field - 1].choices = SplitString(QString(list).remove('\r'), '\n');
    });
    return found;
}

constexpr ScriptMethod Methods[] = {
    SCRIPT_METHOD(BatchStart),
    SCRIPT_METHOD(BatchStop),
    SCRIPT_METHOD(BatchRestart),
    SCRIPT_METHOD(BatchFinishBatch),
    Method<OfFirstBatch<&BatchInfo::name>>("BatchGetUnitBatchName"),
    Method<OfFirstBatch<&BatchInfo::batchText>>("BatchGetUnitBatch"),
    Method<OfFirstBatch<&BatchInfo::path>>("BatchGetUnitBatchFileName"),
    Method<OfFirstBatch<&BatchInfo::lotNumber>>("BatchGetUnitLotNumber"),
    SCRIPT_METHOD(BatchGetUnitInfo),
    SCRIPT_METHOD(BatchGetUnitStatus),
    SCRIPT_METHOD(BatchGetUnitProject),
    SCRIPT_METHOD(BatchSetUnitProject),
    SCRIPT_METHOD(BatchSetUnitAction),
    SCRIPT_METHOD(BatchSetUnitText),
    SCRIPT_METHOD(BatchSetConfigScript),
    SCRIPT_METHOD(BatchSetMaskSelectionList),
};

} // namespace

ScriptMethods BatchUnitMethods()
{
    return Methods;
}

} // namespace script
