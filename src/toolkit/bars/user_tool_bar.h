#pragma once

#include "toolkit/bars/custom_tool_bar.h"

/// The main window's user toolbar, with its table of buttons and the user's saved arrangement. Define the commands
/// first: the buttons take their icons.
class UserToolBar : public CDkToolBar {
public:
    explicit UserToolBar(QWidget* parent = nullptr);
};
