#pragma once

#include "engine/project/scan/time_base.h"
#include "support/test_engine.h"

#include <QDeadlineTimer>

#include <gtest/gtest.h>

/// Records an instrument every second beside a second device at 0.1 s, while the instrument vanishes and returns.
struct Outage {
    static constexpr int LongestWaitMilliseconds = 500;

    Outage(TestEngine& engine, int index, const std::function<void(bool isPresent)>& setPresent)
    {
        ScriptedDevice& steady = engine.devices.AddScripted(1);
        const auto project = engine.MakeProject(index);
        const auto fast = engine.MakeProject(steady.Index(), "Fast");
        SetScanInterval(*fast, 0.1);
        EXPECT_EQ(engine.Start(*project), StartResult::Started);
        EXPECT_EQ(engine.Start(*fast), StartResult::Started);
        const auto record = [&](int seconds, bool countMissing) {
            for (int second = 0; second < seconds; ++second) {
                for (int step = 0; step < 10; ++step) {
                    const int before = fast->run.scanCount;
                    engine.clock.Advance(0.1);
                    // The test's clock stands still while a pass waits for the instrument.
                    const QDeadlineTimer wait(LongestWaitMilliseconds);
                    for (int pass = 0; pass < 4; ++pass) {
                        engine.Pass();
                        std::this_thread::sleep_for(std::chrono::milliseconds(1));
                    }
                    scansLostByOthers += fast->run.scanCount == before || wait.hasExpired();
                }
                missedScans += countMissing && !project->channels[0].run.current.IsValid();
            }
        };
        record(3, false);
        EXPECT_TRUE(project->channels[0].run.current.IsValid());
        scansLostByOthers = 0; // On a busy disk the first files of the recording take long.
        setPresent(false);
        record(20, true);
        setPresent(true);
        for (int second = 0; second < 120 && !project->channels[0].run.current.IsValid(); ++second)
            record(1, false);
        lastValue = project->channels[0].run.current.value;
        engine.Stop(*project);
        engine.Stop(*fast);
    }

    float lastValue = 0;
    int missedScans = 0;
    int scansLostByOthers = 0;
};
