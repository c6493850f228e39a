#pragma once

#include "platform/wake_event.h"

// The main tick of a service rests for longer while there is nothing for it to do. Whoever leaves work for it wakes it,
// or the work waits for the end of that rest. The measurement thread does so for the job words of its projects.

/// Has the next pass begin at the tick's usual rate. Any thread, also a signal handler.
void WakeMainTick();

/// While one exists, the tick does not rest: for somebody who needs it again and again. Any thread.
class MainTickUse {
public:
    MainTickUse();
    ~MainTickUse();
    MainTickUse(const MainTickUse&) = delete;
    MainTickUse& operator=(const MainTickUse&) = delete;
};

// For the main tick.
platform::WakeEvent& MainTickWake();
bool IsMainTickInUse();
