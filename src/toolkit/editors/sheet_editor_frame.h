#pragma once

#include "toolkit/editors/sheet_editor_view.h"

#include <memory>
#include <span>

class MDIFrame;

struct EditorCommand {
    CommandId id = 0; ///< 0 for a separator
    const char* menuText = "";
    const char* toolTip = "";
    const char* icon = "";
};

/// The window of an editor, with the commands in its toolbar and in the menu. It closes only when the user saved or
/// discards the changes. GUI thread.
std::unique_ptr<MDIFrame> MakeSheetEditorFrame(const QString& title, std::unique_ptr<SheetEditorView> view,
                                               std::span<const EditorCommand> commands, bool hasToolBar = true);
