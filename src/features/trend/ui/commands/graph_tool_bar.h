#pragma once

#include "toolkit/controls/x_tool_bar.h"
#include "toolkit/menus/command_set.h"

#include <initializer_list>

/// A toolbar of trend commands, whose cursor buttons repeat while they are held. GUI thread only.
class GraphToolBar : public XToolBar {
public:
    /// Without a window it serves the active one.
    GraphToolBar(const QString& name, const QString& title, const CommandSet* window = nullptr);

    /// Behind a separator.
    void AddGroup(std::initializer_list<CommandId> commands);
    void AddCursorGroup(int cursor);

private:
    QAction* AddCommand(CommandId id);

    const CommandSet* m_window;
};

/// Defines the pictures of the trend commands, and gives the main window one bar for recorded and one for live trends.
void AddGraphToolBars();
