#include "features/trend/ui/commands/graph_tool_bar.h"

#include "common/connector.h"
#include "features/trend/ui/commands/graph_commands.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/menus/command_ids.h"
#include "toolkit/menus/command_registry.h"
#include "toolkit/style/icons.h"
#include "workbench/main/window_requests.h"

#include <QToolButton>

namespace {

constexpr int RepeatMilliseconds = 50;

struct Button {
    CommandId id;
    const char* caption;
    const char* icon;
    const char* toolTip = "";
};

constexpr Button Buttons[] = {
    {GraphCmd::Print, "Print", "document-print", "Print graphic"},
    {GraphCmd::Stop, "Stop", "process-stop", "Stops the graphic redraw"},
    {GraphCmd::UpdateData, "Update data", "view-refresh"},
    {GraphCmd::Zoom, "Zoom", "zoom-select"},
    {GraphCmd::XZoom, "&XZoom", "zoom-in"},
    {GraphCmd::XUnzoom, "X&Unzoom", "zoom-out"},
    {GraphCmd::Reset, "&Reset", "zoom-original"},
    {GraphCmd::PreviousZoom, "Previous zoom", "zoom-previous"},
    {GraphCmd::NextZoom, "Next zoom", "zoom-next"},
    {GraphCmd::Grid, "&Grid", "view-grid"},
    {GraphCmd::GroupManager, "&Show Group Manager", "view-list-tree"},
    {GraphCmd::ShowHistory, "Show history", "view-history"},
    {GraphCmd::Cursor1, "Cursor 1", "cursor-one", "Turns on cursor 1 or selects a new channel"},
    {GraphCmd::Cursor2, "Cursor 2", "cursor-two"},
    {GraphCmd::CursorOperations, "Cursor operations", "cursor-range"},
    {GraphCmd::FirstAutoFile, "Select first AutoFile", "go-first"},
    {GraphCmd::PreviousAutoFile, "Select previous AutoFile", "go-previous"},
    {GraphCmd::NextAutoFile, "Select next AutoFile", "go-next"},
    {GraphCmd::LastAutoFile, "Select last AutoFile", "go-last"},
};

void Define(const Button& button)
{
    if (!TheCommandRegistry().Find(button.id)) {
        TheCommandRegistry().Define(
            {.id = button.id, .caption = button.caption, .icon = NamedIcon(button.icon), .toolTip = button.toolTip});
    }
}

void DefineButtons()
{
    for (const Button& button : Buttons)
        Define(button);
    for (const auto& [left, jumpLeft, jumpRight, right] : GraphCmd::CursorMoves) {
        Define({left, "Cursor left", "go-previous"});
        Define({jumpLeft, "Cursor jump left", "go-previous-skip"});
        Define({jumpRight, "Cursor jump right", "go-next-skip"});
        Define({right, "Cursor right", "go-next"});
    }
}

} // namespace

GraphToolBar::GraphToolBar(const QString& name, const QString& title, const CommandSet* window)
    : XToolBar(title), m_window(window)
{
    setObjectName(name);
}

QAction* GraphToolBar::AddCommand(CommandId id)
{
    QAction* action = TheCommandRegistry().CreateAlias(id, {}, this, m_window);
    addAction(action);
    return action;
}

void GraphToolBar::AddGroup(std::initializer_list<CommandId> commands)
{
    if (!actions().isEmpty())
        addSeparator();
    for (const CommandId id : commands)
        AddCommand(id);
}

void GraphToolBar::AddCursorGroup(int cursor)
{
    AddGroup({cursor == 0 ? GraphCmd::Cursor1 : GraphCmd::Cursor2});
    for (const CommandId id : GraphCmd::CursorMoves.at(cursor)) {
        auto* button = static_cast<QToolButton*>(widgetForAction(AddCommand(id)));
        button->setAutoRepeat(true);
        button->setAutoRepeatInterval(RepeatMilliseconds);
    }
}

void AddGraphToolBars()
{
    using enum WindowKind;
    DefineButtons();
    if (!IsConnected<FrameHost>())
        return;

    auto* recorded = new GraphToolBar("GraphToolbar", "Graphic window");
    recorded->AddGroup({Cmd::NewGraphWindow, GraphCmd::Print, GraphCmd::UpdateData, GraphCmd::Stop});
    recorded->AddGroup({GraphCmd::Zoom, GraphCmd::XZoom, GraphCmd::XUnzoom, GraphCmd::Reset, GraphCmd::PreviousZoom,
                        GraphCmd::NextZoom});
    recorded->AddGroup({GraphCmd::Grid, GraphCmd::GroupManager});
    recorded->AddCursorGroup(0);
    recorded->AddCursorGroup(1);
    recorded->AddGroup({GraphCmd::CursorOperations});
    Connected<FrameHost>().AddViewToolBar(recorded, {Graph, AlarmGraph, OfflineProfile, ComparisonWindowKind});
    TheCommandRegistry().Application().Handle(GraphCmd::RestoreToolBar, [recorded] { recorded->show(); });

    auto* live = new GraphToolBar("GraphToolbar2", "Trend window");
    live->AddGroup({GraphCmd::Print});
    live->AddGroup({GraphCmd::XZoom, GraphCmd::XUnzoom, GraphCmd::Reset});
    live->AddGroup({GraphCmd::Grid, GraphCmd::GroupManager, GraphCmd::ShowHistory});
    Connected<FrameHost>().AddViewToolBar(live, {Trend, LongTermTrend, Profile});
}
