#include "engine/devices/commands/command_processor.h"
#include "engine/devices/io_lists/io_lists.h"
#include "support/test_clock.h"
#include "support/test_devices.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class SimulatedDevice : public testing::Test {
protected:
    static float Value(int index, int channel)
    {
        return GetScanValue(GetScanRecord(GetDevice(index), 0), channel).value;
    }

    TestClock clock;
    TestDevices devices;
    int first = devices.AddSimulated(12);
    int second = devices.AddSimulated(12);
};

TEST_F(SimulatedDevice, DeliversItsCurvesTimesItsSpecifier)
{
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, second), DEV_STATUS_CONTINUE);
    EXPECT_EQ(GetDevice(second).channelInfo.at(11).name, "12");
    EXPECT_EQ(GetDevice(second).channelInfo.at(11).unit, "V");
    clock.Advance(65);
    ASSERT_EQ(PollDevice(second), DEV_STATUS_DONE);
    const std::pair<int, double> expected[] = {{1, 16.43024}, {2, 11.95318}, {3, 10.01174}, {4, 2}, {9, 3.58352}};
    for (const auto& [channel, value] : expected)
        EXPECT_NEAR(Value(second, channel), value, 1e-4) << channel;
    EXPECT_NEAR(Value(second, 11), 9.1, 1.1);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DATA, second), DEV_STATUS_CONTINUE) << "one scan for each poll";

    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, second);
    EXPECT_FALSE(IsDeviceOpen(second));
    EXPECT_EQ(PollDevice(second), DEV_STATUS_ERROR);
}

TEST_F(SimulatedDevice, TheSawToothRisesAndStartsAgain)
{
    SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, first);
    for (int scan = 0; scan <= 34; ++scan) {
        PollDevice(first);
        EXPECT_NEAR(Value(first, 0), scan < 34 ? scan * 0.3 : 0, 1e-5);
    }
}

TEST_F(SimulatedDevice, ItsInputsFollowTheClock)
{
    clock.Set(2024, 5, 1, 12, 31, 45);
    SendDeviceCommand(DEV_CMD_READ_DIGITAL_INPUTS, second);
    std::vector<int> states;
    for (const DigitalInputInfo& input : DigitalInputList())
        states.push_back(input.value);
    EXPECT_THAT(states, ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1, 0, 0, 1, 1, 1));
    EXPECT_EQ(FindDigitalInput("TESTDRV - 2: DI8"), 15);
}

} // namespace
