// A history library that always gives up, and counts how often it was asked.
#include "drivers/modbus/history_library.h"

#include <atomic>

extern "C" {
std::atomic<int> historyCalls = 0;

int32_t DLLReadHistory(void** pointers, int32_t*, int32_t*)
{
    static_cast<char*>(pointers[ZELK_HISTORY_RESULT])[ZELK_HISTORY_ABORTED] = 1;
    return ++historyCalls;
}
}
