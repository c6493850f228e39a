#include "common/files/file_work.h"

void DoFileWork(std::int64_t bytes, const PromptText& caption, Flags<BusyFlag> flags, const LongWork& work)
{
    constexpr std::int64_t ManyBytes = 4'000'000;
    if (bytes < ManyBytes)
        work([](double) {});
    else
        DoLongWork(caption, flags, work);
}
