#include "common/system/work_rest.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

TEST(WorkRest, NoCallIsLostAndAStopEndsIt)
{
    constexpr int Jobs = 20000;
    WorkRest rest;
    std::atomic<int> waiting = 0;
    std::atomic<int> done = 0;
    std::jthread worker([&](const std::stop_token& stop) {
        // A lost call would take the test beyond its time limit.
        while (rest.Wait(stop, std::chrono::hours(1), [&] { return waiting > 0; })) {
            --waiting;
            ++done;
            done.notify_one();
        }
    });
    for (int job = 0; job < Jobs; ++job) {
        ++waiting;
        rest.End();
        done.wait(job);
    }
    worker.request_stop();
    worker.join();
    EXPECT_EQ(done, Jobs);
}
