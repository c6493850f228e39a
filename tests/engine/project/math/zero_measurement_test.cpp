#include "common/files/file_content.h"
#include "engine/project/math/math_preparation.h"
#include "engine/project/math/zero_measurement.h"
#include "engine/project/scan/scan_devices.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

TEST(ZeroMeasurement, TakesTheSelectedRecord)
{
    ScriptedPrompts prompts;
    const auto project = MakeTestProject(1);
    const Channel& input = project->channels[0];
    const Channel& twice = AddTestMathChannel(*project, "X1+M1");
    const Channel& faulty = AddTestMathChannel(*project, "SQRT(2.5-X1)");
    project->channels[0].settings.zeroCorrection = ZeroCorrection::RawData;
    project->settings.format.blockCrc = false;
    InitScanDevices(*project);
    ASSERT_TRUE(InitMath(*project));
    ZeroMeasurementSettings& settings = project->settings.zeroMeasurement;
    settings.selected = 2;
    settings.records = {{0, "cold"}};
    EXPECT_FALSE(ReadZeroMeasurement(*project));
    EXPECT_EQ(settings.selected, 2);

    QByteArray file;
    for (int record = 1; record <= 3; ++record) {
        std::array<std::uint8_t, 14> block{};
        StoreLe(block.data(), 1.7e9 + record);
        StoreValueSlot(&block[9], {0, static_cast<float>(record)});
        file.append(QByteArrayView(block));
    }
    ASSERT_TRUE(WriteWholeFile(TestPath("Plant.zm"), file));
    ASSERT_TRUE(ReadZeroMeasurement(*project));
    ASSERT_EQ(settings.records.size(), 3u);
    EXPECT_EQ(settings.records[0].name, "cold");
    EXPECT_EQ(settings.records[1].time, 1.7e9 + 2);
    EXPECT_NEAR(input.run.zero.value, 3, 1e-5);
    EXPECT_NEAR(twice.run.rawZero.value, 6, 1e-5);
    EXPECT_EQ(faulty.run.rawZero.Status(), ValueStatus::MMM);

    settings.selected = 3;
    EXPECT_FALSE(ReadZeroMeasurement(*project));
    EXPECT_EQ(settings.selected, -1);
    EXPECT_EQ(prompts.shown.size(), 1);
    EXPECT_TRUE(ReadZeroMeasurement(*project));
    EXPECT_EQ(input.run.zero.value, 0);
}
