#include "features/batch/batch_scripts.h"

#include "common/connector.h"
#include "common/format.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/project.h"
#include "engine/project/scripts/project_scripts.h"
#include "engine/project/scripts/texts.h"
#include "engine/settings/messages/messages.h"
#include "features/batch/file/batch_paths.h"

#include <QScopedValueRollback>

#include <deque>

namespace {

constexpr int AbandonValue = 1;

void TakeScriptChanges(BatchInfo& batch)
{
    const BatchInfo& changed = TheScriptBatchData().batch;
    batch.name = MakeBatchName(changed.name);
    batch.batchText = changed.batchText;
    batch.lotNumber = changed.lotNumber;
    batch.path = changed.path;
    batch.fields = changed.fields;
}

struct ScriptRun {
    ScriptRequest request;
    BatchInfo batch;
};

bool isScriptAwaited = false;
/// While a script shows a dialog, other units go on starting and stopping. Their scripts must neither see its batch
/// nor answer in its place.
std::deque<ScriptRun> heldBack;

/// False when the script abandons.
bool Run(const ScriptRequest& request, BatchInfo& batch)
{
    const QScopedValueRollback awaited(isScriptAwaited, true);
    TheScriptBatchData() = {batch, {}};
    ScriptHost& scripts = Connected<ScriptHost>();
    scripts.TakeScriptReturnValue();
    scripts.StartScript(request);
    scripts.WaitForQueuedScripts();
    TakeScriptChanges(batch);
    return scripts.TakeScriptReturnValue() != AbandonValue;
}

void RunHeldBack()
{
    const ScriptBatchData left = TheScriptBatchData();
    for (; !heldBack.empty(); heldBack.pop_front())
        Run(heldBack.front().request, heldBack.front().batch);
    TheScriptBatchData() = left;
}

} // namespace

ScriptBatchData& TheScriptBatchData()
{
    static ScriptBatchData data;
    return data;
}

bool IsBatchScriptRunning()
{
    return isScriptAwaited;
}

bool RunBatchScript(const QString& file, ScriptKind kind, CProject& project, BatchInfo& batch)
{
    if (!isScriptAwaited)
        TheScriptBatchData().remoteText.clear();
    if (file.isEmpty())
        return true;
    // No box: a batch that a trigger starts would not be recorded until somebody has closed it.
    if (!LoadScriptFile(file, true))
        AddDeviceMessage(MessageKind::ScriptError, Format(text::CannotLoadScript, file));
    const ScriptRequest request{
        .file = file, .context = {.kind = kind, .project = project.weak_from_this(), .awaited = true}, .quiet = true};
    if (isScriptAwaited) {
        heldBack.push_back({request, batch});
        return true;
    }
    const bool goesOn = Run(request, batch);
    RunHeldBack();
    return goesOn;
}

bool RunBatchScriptEvent(CProject& project, ScriptEvent event, BatchInfo& batch)
{
    TheScriptBatchData() = {batch, {}};
    const QScopedValueRollback awaited(isScriptAwaited, true);
    const bool hasRun = Connected<ScriptHost>().CallScriptEvent(project, event, {.waitForScripts = true});
    if (hasRun)
        TakeScriptChanges(batch);
    RunHeldBack();
    return hasRun;
}
