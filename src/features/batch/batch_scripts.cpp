#include "features/batch/batch_scripts.h"

#include "common/connector.h"
#include "engine/hooks/script_host.h"
#include "engine/project/model/project.h"

namespace {

constexpr int AbandonValue = 1;

void TakeScriptChanges(BatchInfo& batch)
{
    const BatchInfo& changed = TheScriptBatchData().batch;
    batch.name = changed.name;
    batch.batchText = changed.batchText;
    batch.lotNumber = changed.lotNumber;
    batch.path = changed.path;
    batch.fields = changed.fields;
}

} // namespace

ScriptBatchData& TheScriptBatchData()
{
    static ScriptBatchData data;
    return data;
}

bool RunBatchScript(const QString& file, ScriptKind kind, CProject& project, BatchInfo& batch)
{
    TheScriptBatchData().remoteText.clear();
    if (file.isEmpty())
        return true;
    TheScriptBatchData().batch = batch;
    ScriptHost& scripts = Connected<ScriptHost>();
    scripts.TakeScriptReturnValue();
    scripts.StartScript({.file = file, .context = {.kind = kind, .project = project.weak_from_this()}});
    scripts.WaitForQueuedScripts();
    TakeScriptChanges(batch);
    return scripts.TakeScriptReturnValue() != AbandonValue;
}

bool RunBatchScriptEvent(CProject& project, ScriptEvent event, BatchInfo& batch)
{
    TheScriptBatchData() = {batch, {}};
    if (!Connected<ScriptHost>().CallScriptEvent(project, event, {.waitForScripts = true}))
        return false;
    TakeScriptChanges(batch);
    return true;
}
