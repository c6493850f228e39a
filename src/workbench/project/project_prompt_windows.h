#pragma once

#include <memory>

/// Connects the dialogs that recording and the channel groups ask for, as long as the result lives.
std::shared_ptr<void> RegisterProjectPromptWindows();
