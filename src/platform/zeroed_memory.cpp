#include "platform/zeroed_memory.h"

#include <cstring>
#include <new>

#include <sys/mman.h>

void* platform::AllocateZeroed(std::size_t bytes)
{
    void* const memory = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        throw std::bad_alloc();
    if (madvise(memory, bytes, MADV_POPULATE_WRITE) != 0)
        std::memset(memory, 0, bytes); // an older kernel
    return memory;
}

void platform::FreeZeroed(void* memory, std::size_t bytes)
{
    munmap(memory, bytes);
}
