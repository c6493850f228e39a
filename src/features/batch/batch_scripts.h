#pragma once

// The scripts that run for a batch, and what they share with it. GUI thread only.

#include "engine/hooks/batch_info.h"
#include "engine/hooks/script_event.h"

/// The script behind the configuration button of a unit's input dialog.
inline constexpr auto UnitConfigurationScriptKind = static_cast<ScriptKind>(237);

/// What the script methods read and change. It is filled before a batch's script runs and read back after it.
struct ScriptBatchData {
    BatchInfo batch;
    QString remoteText; ///< left by a script for the remote clients
};
ScriptBatchData& TheScriptBatchData();
bool IsBatchScriptRunning();

/// Runs the file to its end; an empty name does nothing. The batch takes over the script's texts, path and fields.
/// False when the script has asked to abandon what it was run for. During another batch's script it runs
/// only after that one, and has no say.
bool RunBatchScript(const QString& file, ScriptKind kind, CProject& project, BatchInfo& batch);
/// The same for the script of one of the project's events. False when there is none.
bool RunBatchScriptEvent(CProject& project, ScriptEvent event, BatchInfo& batch);
