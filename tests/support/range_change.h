#pragma once

#include "drivers/kit/device_jobs.h"
#include "drivers/kit/management/device_editing.h"
#include "support/peers.h"
#include "support/test_engine.h"

#include <gtest/gtest.h>

/// Records an instrument every second, while somebody sets another range at it.
struct RangeChange {
    RangeChange(TestEngine& engine, int index, const std::function<void()>& setOtherRange)
    {
        const auto project = engine.MakeProject(index);
        EXPECT_EQ(engine.Start(*project), StartResult::Started);
        const auto scan = [&] {
            const int before = project->run.scanCount;
            engine.clock.Advance(1);
            EXPECT_TRUE(Eventually([&] {
                engine.Pass();
                return project->run.scanCount > before && !IsDeviceJobRunning(index);
            }));
            return project->channels[0].run.current.IsValid();
        };
        for (int second = 0; second < 3; ++second)
            scan();
        for (int second = 0; second < LongestCheckPause; ++second)
            lostValues += !scan();
        setOtherRange();
        for (int second = 0; second < 2 * LongestCheckPause; ++second)
            (second < LongestCheckPause ? valuesBeforeCheck : valuesBehindCheck) += scan();
        QueryDeviceInfo(index); // as the program does every minute while it does not know the channels
        for (int second = 0; second < 3; ++second) {
            if (scan())
                lastValue = project->channels[0].run.current.value;
        }
        engine.Stop(*project);
    }

    static constexpr int LongestCheckPause = 60;
    int lostValues = 0; ///< Before the change.
    int valuesBeforeCheck = 0;
    int valuesBehindCheck = 0;
    std::optional<float> lastValue; ///< Once the channels have been read again.
};
