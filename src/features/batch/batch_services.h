#pragma once

#include <memory>

/// Connects what needs no window: batch files, the batch database and the batch manager. When the result is
/// destroyed, session and database are unloaded. GUI thread.
[[nodiscard]] std::shared_ptr<void> ConnectBatchServices();
