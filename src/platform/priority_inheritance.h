#pragma once

#include <mutex>

namespace platform {

/// From now on whoever holds the lock runs at the priority of the most urgent thread that waits for it, so that no
/// other work on a busy computer keeps it from letting go. Call it before anybody uses the lock.
void InheritPriority(std::recursive_mutex& lock);

} // namespace platform
