#pragma once

#include <malloc.h>

#include <climits>

/// From now on, memory that was used once stays with the process: the kernel hands out no pages anew.
inline void KeepMemoryWarm()
{
    mallopt(M_MMAP_MAX, 0);
    mallopt(M_TRIM_THRESHOLD, INT_MAX);
    mallopt(M_ARENA_MAX, 1);
}
