#include "common/system/low_memory.h"

#include <atomic>
#include <new>

namespace {

constexpr std::size_t ReserveBytes = 20'000'000;

std::atomic<void*> reserve = nullptr;
std::atomic<bool> reserveUsed = false;

void OnAllocationFailed()
{
    void* const kept = reserve.exchange(nullptr);
    if (!kept)
        throw std::bad_alloc();
    ::operator delete(kept);
    reserveUsed = true;
}

} // namespace

void KeepMemoryReserve()
{
    ::operator delete(reserve.exchange(::operator new(ReserveBytes, std::nothrow)));
    std::set_new_handler(OnAllocationFailed);
}

bool TakeLowMemoryReport()
{
    return reserveUsed.exchange(false);
}
