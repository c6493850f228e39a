#include "features/value_windows/ui/value_tool_bars.h"

#include "common/connector.h"
#include "features/value_windows/ui/bar/bar_view.h"
#include "features/value_windows/ui/numeric/num_view.h"
#include "features/value_windows/ui/solo/solo_view.h"
#include "features/value_windows/ui/text/text_view.h"
#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"

namespace {

struct Button {
    CommandId id;
    const char* caption = ""; ///< with the icon, for a command that is in no main menu
    const char* icon = "";
};

void AddToolBar(WindowKind kind, const char* name, const char* title, std::initializer_list<Button> buttons)
{
    auto* bar = new XToolBar(title);
    bar->setObjectName(name);
    for (const Button& button : buttons) {
        if (*button.icon)
            DefineViewCommand(button.id, button.caption, NamedIcon(button.icon));
        bar->addAction(TheCommandRegistry().CreateAlias(button.id, {}, bar));
    }
    Connected<FrameHost>().AddViewToolBar(bar, {kind});
}

} // namespace

void AddValueToolBars()
{
    if (!IsConnected<FrameHost>())
        return;
    AddToolBar(WindowKind::Numeric, "NumToolbar", "Numeric window",
               {{Cmd::NewNumericWindow},
                {NumView::Print, "&Print", "document-print"},
                {NumView::UpdateData, "Update data", "view-refresh"},
                {NumView::JumpTo, "&Jump to", "go-jump"},
                {NumView::RelativeTime, "&Relative time", "chronometer"},
                {NumView::Font, "&Font", "dialog-text-and-font"},
                {NumView::ShowGroups, "&Group manager", "view-list-tree"}});
    AddToolBar(WindowKind::Text, "TextToolbar", "Text window",
               {{TextView::Print, "&Print", "document-print"},
                {TextView::Font, "&Font", "dialog-text-and-font"},
                {TextView::ShowGroups, "&Group Manager", "view-list-tree"}});
    AddToolBar(WindowKind::Solo, "SingleToolbar", "Solo window",
               {{SoloView::Properties, "Properties...", "configure"}});
    AddToolBar(WindowKind::Bar, "BarToolbar", "Bar window",
               {{BarView::ConfigureWindow, "&Window configuration", "configure"}});
}
