#pragma once

#include "common/time/clock.h"
#include "engine/acquisition/engine/project_control.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/settings/program/settings.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/test_engine.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

#include <cmath>

/// A meter with two channels, and a project that scans it every second.
class EngineFixture : public testing::Test {
protected:
    /// The first scan is taken at once.
    void Start()
    {
        ASSERT_EQ(engine.Start(*project), StartResult::Started);
        engine.Pass();
    }

    static std::vector<DecodedBlock> Decode(const QString& file, int channels = 2)
    {
        const DecodedFile decoded = DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath(file)));
        EXPECT_EQ(decoded.fault, "");
        return decoded.blocks;
    }

    std::vector<DecodedBlock> StopAndDecode(int channels = 2)
    {
        engine.Stop(*project);
        return Decode("Plant.dat", channels);
    }

    /// In seconds since the test began, to the millisecond.
    std::vector<double> TimesOf(const std::vector<DecodedBlock>& blocks) const
    {
        std::vector<double> times;
        for (const DecodedBlock& block : blocks)
            times.push_back(std::round((block.time - begin) * 1000) / 1000);
        return times;
    }

    static std::vector<int> StatusesOf(const std::vector<DecodedBlock>& blocks, int channel = 0)
    {
        std::vector<int> statuses;
        for (const DecodedBlock& block : blocks)
            statuses.push_back(block.values.at(channel)->status);
        return statuses;
    }

    static std::vector<float> ValuesOf(const std::vector<DecodedBlock>& blocks, int channel = 0)
    {
        std::vector<float> values;
        for (const DecodedBlock& block : blocks)
            values.push_back(block.values.at(channel)->value);
        return values;
    }

    /// One scan for each value of the first channel.
    void Scan(std::initializer_list<float> values)
    {
        for (const float value : values) {
            meter.SetValue(0, value);
            engine.Run(1);
        }
    }

    TestEngine engine;
    ScriptedDevice& meter = engine.devices.AddScripted(2);
    std::shared_ptr<CProject> project = engine.MakeProject(meter.Index());
    const TimeValue begin = GetLocalTimeSeconds();
};
