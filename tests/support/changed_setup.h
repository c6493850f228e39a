#pragma once

#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "engine/acquisition/engine/zel.h"
#include "support/test_engine.h"

#include <gtest/gtest.h>

#include <thread>

/// Measures an instrument every second while `change` sets it up otherwise. The program has to notice that without
/// losing a scan, and then reads the channels again.
struct ChangedSetup {
    ChangedSetup(TestEngine& engine, int index, const std::function<void()>& change)
    {
        const auto project = engine.MakeProject(index);
        EXPECT_EQ(engine.Start(*project), StartResult::Started);
        const auto scan = [&](int seconds) {
            const int before = project->run.scanCount;
            for (int step = 0; step < 10 * seconds; ++step) {
                engine.clock.Advance(0.1);
                engine.Pass();
                // The clock must not outrun the instrument.
                for (int wait = 0; wait < 2000 && (GetDevice(index).pollStart || IsDeviceJobRunning(index)); ++wait) {
                    std::this_thread::sleep_for(std::chrono::milliseconds(1));
                    engine.Pass();
                }
            }
            EXPECT_NEAR(project->run.scanCount - before, seconds, 1);
        };
        const ScanChannelInfo& value = project->channels[0].run.current;
        scan(30);
        EXPECT_TRUE(value.IsValid());
        const auto isNoticed = [index] { return TheEngine().channelsUnknown[index].load(); };
        EXPECT_FALSE(isNoticed());
        change();
        for (; secondsUntilNoticed < 200 && !isNoticed(); ++secondsUntilNoticed)
            scan(1);
        scan(3);
        EXPECT_FALSE(value.IsValid());
        QueryDeviceInfo(index); // as the program does every minute while it does not know the channels
        scan(30);
        if (value.IsValid())
            lastValue = value.value;
        engine.Stop(*project);
    }

    int secondsUntilNoticed = 0;
    std::optional<float> lastValue;
};
