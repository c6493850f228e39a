// A history library that gives up or delivers a channel, and counts how often it was asked.
#include "drivers/modbus/history_library.h"

#include <atomic>

extern "C" {
std::atomic<int> historyCalls = 0;
std::atomic<int> historyDelivers = 0;

int32_t DLLReadHistory(void** pointers, int32_t*, int32_t*)
{
    char* const result = static_cast<char*>(pointers[ZELK_HISTORY_RESULT]);
    result[ZELK_HISTORY_ABORTED] = historyDelivers == 0;
    for (const int field : {ZELK_HISTORY_CHANNEL_COUNT, ZELK_HISTORY_CHANNELS, ZELK_HISTORY_DELIVERED})
        result[field] = 1;
    return ++historyCalls;
}
}
