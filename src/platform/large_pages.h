#pragma once

#include <cstddef>

namespace platform {

/// Has the system give new memory in large pages, each of which takes about as long as a small one.
void UseLargePages(void* memory, std::size_t bytes);

} // namespace platform
