#pragma once

#include "features/plc_editor/ui/plc_editor_view.h"

#include <memory>

class MDIFrame;

/// Null without a main window. GUI thread.
MDIFrame* OpenPLCEditorFrame(const PLCEditorOpenRequest& request);

/// Whether an open editor has changes. The program does not end then.
bool IsPlcProgramUnsaved();

/// Handles the command of the main menu. Keep the result. GUI thread.
std::shared_ptr<void> RegisterPlcEditor();
