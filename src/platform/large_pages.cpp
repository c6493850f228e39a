#include "platform/large_pages.h"

#include <cstdint>

#include <sys/mman.h>

void platform::UseLargePages(void* memory, std::size_t bytes)
{
    constexpr std::uintptr_t PageSize = 4096;
    const auto start = reinterpret_cast<std::uintptr_t>(memory);
    const std::uintptr_t first = start / PageSize * PageSize;
    // Where the system has none, nothing changes.
    madvise(reinterpret_cast<void*>(first), start + bytes - first, MADV_HUGEPAGE);
}
