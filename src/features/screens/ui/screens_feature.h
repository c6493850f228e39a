#pragma once

#include <memory>

/// The process window with its editor, and the dialog for the scripts of the user's toolbar. After the main window.
std::shared_ptr<void> RegisterProcessScreens();
