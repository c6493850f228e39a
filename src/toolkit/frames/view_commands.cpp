#include "toolkit/frames/view_commands.h"

#include "engine/project/model/settings/display_settings.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/lists/list_export.h"
#include "toolkit/lists/x_list_view.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"

void DefineViewCommand(CommandId id, const QString& caption, const QIcon& icon, const QString& statusTip)
{
    if (!TheCommandRegistry().Find(id))
        TheCommandRegistry().Define({.id = id, .caption = caption, .icon = icon, .statusTip = statusTip});
}

void HandleListOutput(XListView& view)
{
    DefineViewCommand(ExportListCommand, "Export", LoadIcon(Icon::Export));
    DefineViewCommand(PrintListCommand, "Print", LoadIcon(Icon::Print));
    const auto hasRows = [&view] { return view.List().GetItemCount() > 0; };
    view.Commands().Handle(
        ExportListCommand, [&view] { ExportListCtrlCsv(view); }, hasRows);
    view.Commands().Handle(
        PrintListCommand,
        [&view] {
            if (view.ChooseLayout(PrintLayoutSlot::EventLog, true))
                view.OnFilePrint();
        },
        hasRows);
}

std::unique_ptr<MDIFrame> FrameWithToolBar(std::unique_ptr<MDIFrame> frame, const QString& title,
                                           std::unique_ptr<XView> view, const std::vector<MenuItem>& buttons)
{
    DefineViewCommand(Cmd::Help, "&Help", LoadIcon(Icon::Help));
    auto* bar = new XToolBar;
    for (const MenuItem& button : buttons) {
        if (button.id == 0)
            bar->addSeparator();
        else
            bar->addAction(TheCommandRegistry().CreateAlias(button.id, button.text, bar, &view->Commands()));
    }
    frame->setWindowTitle(title);
    frame->AddBar(bar);
    frame->SetView(std::move(view));
    TheCommandRegistry().UpdateStates(bar->actions());
    return frame;
}
