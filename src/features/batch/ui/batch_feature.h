#pragma once

#include <memory>

/// Connects the batch services, the control window, the database window and the session dialog.
[[nodiscard]] std::shared_ptr<void> RegisterBatchManager();
