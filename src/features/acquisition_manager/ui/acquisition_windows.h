#pragma once

#include <memory>

/// Connects the dialogs of a start, the manager's window and the message window for as long as the result lives.
std::shared_ptr<void> RegisterAcquisitionWindows();
