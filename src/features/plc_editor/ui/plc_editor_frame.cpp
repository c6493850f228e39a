#include "features/plc_editor/ui/plc_editor_frame.h"

#include "common/connector.h"
#include "drivers/w750/plc_editors.h"
#include "features/plc_editor/texts.h"
#include "toolkit/editors/sheet_editor_frame.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/docking_bars.h"

namespace {

using enum PLCEditorView::Command;

constexpr EditorCommand EditorCommands[] = {
    {New, "New plc program", "New PLC program", "document-new"},
    {Load, "Load program", "Load PLC program", "document-open"},
    {Save, "Save program", "Save", "document-save"},
    {SaveAs, "Save program as...", "Save as", "document-save-as"},
    {},
    {Settings, "Settings", "Settings", "configure"},
    {AddModule, "Add module", "Add module", "tab-new"},
    {RemoveModule, "Remove module", "Remove module", "tab-close"},
    {},
    {SelectMode, "Select item", "Selection mode", "edit-select"},
    {AddSource, "Add source", "Add source", "document-import"},
    {AddFunction, "Add function", "Add function", "code-function"},
    {AddDestination, "Add destination", "Add destination", "document-export"},
    {AddComment, "Add comment", "Add comment", "draw-text"},
    {},
    {Duplicate, "Copy element(s)", "Copy element(s)", "edit-duplicate"},
    {Delete, "Delete element(s)", "Delete element(s)", "edit-delete"},
    {Undo, "Undo", "Undo", "edit-undo"},
    {Redo, "Redo", "Redo", "edit-redo"},
    {Copy, "Copy to clipboard", "Copy to clipboard", "edit-copy"},
    {Paste, "Paste from clipboard", "Paste from clipboard", "edit-paste"},
    {},
    {Upload, "Upload program", "Upload program to PLC", "document-send"},
    {Search, "Search", "Search", "edit-find"},
    {},
    {Cmd::Help, "&Help", "Help", "help-contents"},
};

} // namespace

MDIFrame* OpenPLCEditorFrame(const PLCEditorOpenRequest& request)
{
    if (!TheMDIClient())
        return nullptr;
    Connected<DockingBars>().HideForView();
    std::unique_ptr<MDIFrame> frame =
        MakeSheetEditorFrame(LoadResourceText(text::PlcEditorTitle), std::make_unique<PLCEditorView>(request),
                             EditorCommands, !request.isArchived);
    frame->setWindowIcon(NamedIcon("code-context"));
    // The first window fills the area. The grid may add a pixel, which would bring up the area's scroll bars.
    std::optional<QRect> place;
    if (!TheMDIClient()->activeSubWindow())
        place = TheMDIClient()->viewport()->rect().adjusted(0, 0, -1, -1);
    return TheMDIClient()->AddFrame(std::move(frame), place);
}

bool IsPlcProgramUnsaved()
{
    return std::ranges::any_of(FindViews(nullptr), [](XView* view) {
        const auto* editor = dynamic_cast<PLCEditorView*>(view);
        return editor && editor->Editor().modified && editor->ParentFrame() && !editor->ParentFrame()->IsClosed();
    });
}

std::shared_ptr<void> RegisterPlcEditor()
{
    struct Feature : PlcEditors {
        bool OpenBackup(const QString& path) override
        {
            return OpenPLCEditorFrame({.path = path, .editorFlag = 1, .isArchived = true}) != nullptr;
        }

        Connection<PlcEditors> connection{*this};
    };
    TheCommandRegistry().Application().Handle(Cmd::PlcEditor, [] { OpenPLCEditorFrame({}); });
    return std::make_shared<Feature>();
}
