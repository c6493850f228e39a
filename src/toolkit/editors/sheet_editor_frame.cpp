#include "toolkit/editors/sheet_editor_frame.h"

#include "toolkit/frames/mdi_frame.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/style/icons.h"

namespace {

class SheetEditorFrame : public MDIFrame {
protected:
    bool CanClose() override { return static_cast<SheetEditorView*>(View())->MayDiscard(); }
};

} // namespace

std::unique_ptr<MDIFrame> MakeSheetEditorFrame(const QString& title, std::unique_ptr<SheetEditorView> view,
                                               std::span<const EditorCommand> commands, bool hasToolBar)
{
    std::vector<MenuItem> buttons;
    for (const EditorCommand& command : commands) {
        if (command.id != 0)
            DefineViewCommand(command.id, command.menuText, NamedIcon(command.icon), command.toolTip);
        buttons.push_back({command.id, command.toolTip});
        view->Commands().optionsMenu.push_back({command.id, command.menuText});
    }
    auto frame = std::make_unique<SheetEditorFrame>();
    if (hasToolBar)
        return FrameWithToolBar(std::move(frame), title, std::move(view), buttons);
    frame->setWindowTitle(title);
    frame->SetView(std::move(view));
    return frame;
}
