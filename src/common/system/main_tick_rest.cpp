#include "common/system/main_tick_rest.h"

#include <atomic>

namespace {

std::atomic<platform::WakeEvent*> wake = nullptr;
std::atomic<int> uses = 0;

} // namespace

void WakeMainTick()
{
    if (platform::WakeEvent* const event = wake)
        event->Set();
}

MainTickUse::MainTickUse()
{
    ++uses;
    WakeMainTick();
}

MainTickUse::~MainTickUse()
{
    --uses;
}

platform::WakeEvent& MainTickWake()
{
    // Never destroyed: a thread may still call at the very end.
    static platform::WakeEvent& event = *new platform::WakeEvent;
    wake = &event;
    return event;
}

bool IsMainTickInUse()
{
    return uses > 0;
}
