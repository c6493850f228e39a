#pragma once

#include <cstdio>
#include <ctime>

// Each prints its figures and tells whether all `count` alarms were accounted for.

/// The alarm pass, when that many alarms come in one scan.
bool MeasureFlood(int count);
/// The online window with such a flood, while the scans go on.
bool MeasureOnlineWindow(int count);
bool MeasureHistoryWindow(int count);

/// Processor time, which other work on the computer disturbs least.
template <typename Work>
double Milliseconds(Work work, int repeats = 1)
{
    const std::clock_t start = std::clock();
    for (int done = 0; done < repeats; ++done)
        work();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC / repeats;
}

template <typename Work>
void Time(const char* name, Work work, int repeats = 1)
{
    std::printf("  %-32s %9.3f ms\n", name, Milliseconds(work, repeats));
}
