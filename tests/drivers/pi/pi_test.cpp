#include "drivers/pi/pi_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/camera_library.h"
#include "support/peers.h"
#include "support/scan_texts.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"

#include <gtest/gtest.h>

namespace {

class PI : public testing::Test {
protected:
    ~PI() override { cameras->hangs = false; }

    int Add()
    {
        const int index = engine.devices.Add(DeviceType::PI);
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CONTINUE);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        return index;
    }

    static QString Measure(int index)
    {
        return PollDevice(index) == DEV_STATUS_DONE ? ScanText(GetDevice(index)) : "no scan";
    }

    static inline const QString Values = "Z1°C:30.25 Chip°C:41 Housing°C:42 Flag°C:43";

    TestEngine engine;
    CameraLibrary cameras{"irimager.so", "pi"};
    ScriptedPrompts prompts;
};

} // namespace

TEST_F(PI, MeasuresAgainAfterALoss)
{
    const int index = Add();
    EXPECT_TRUE(prompts.shown.join(' ').contains("Please copy calibration files (CD) to "));
    PIDeviceInfo& settings = PIDriver::SettingsOf(GetDevice(index));
    settings.serialNumber = "12";
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(cameras->TakeCalls(), "create12/PI/ radiation100,-999 flag1000 ");
    EXPECT_EQ(GetDevice(index).serial, "4711");
    EXPECT_EQ(settings.image.width, CameraStandIn::Width);
    EXPECT_EQ(Measure(index), Values);

    ThermoViewSettings window = settings.image;
    SendImageCommand(DEV_CMD_IR_SET_PROPERTY, index, window, 1);
    for (const bool isGone : {true, false}) {
        // Images that begin with nonsense are none.
        cameras->isPresent = !isGone;
        cameras->firstPixel = isGone ? -1 : 65535;
        EXPECT_TRUE(Eventually([&] {
            engine.clock.Advance(1);
            GetDevice(index).pollStep = 0;
            return SendDeviceCommand(DEV_CMD_GET_DATA, index) == DEV_STATUS_ERROR;
        }));
        cameras->focus = 0;
        cameras->isPresent = true;
        cameras->firstPixel = -1;
        EXPECT_TRUE(Eventually([&] {
            engine.clock.Advance(1);
            return Measure(index) == Values;
        }));
        EXPECT_EQ(cameras->focus, 55);
    }
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_TRUE(cameras->open.empty());
}

TEST_F(PI, SeveralCamerasDoNotMixUp)
{
    const int first = Add();
    const int second = Add();
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, first), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, second), DEV_STATUS_CONTINUE);
    EXPECT_EQ(cameras->open, (std::set{0, 1}));
    EXPECT_EQ(Measure(first), Values);
    EXPECT_EQ(Measure(second), Values);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, first);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, second);

    for (int camera = 2; camera < 10; ++camera)
        Add();
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, engine.devices.Add(DeviceType::PI)), DEV_STATUS_EXCEPTION);
    EXPECT_EQ(prompts.shown.last(), "Too many cameras!");
}

TEST_F(PI, MovesItsFocusInSteps)
{
    const int index = Add();
    ThermoViewSettings window = PIDriver::SettingsOf(GetDevice(index)).image;
    ASSERT_EQ(SendImageCommand(DEV_CMD_IR_CONNECT, index, window), DEV_STATUS_CONTINUE);
    prompts.inputs = {"3.6"};
    for (const auto& [step, position] : {std::pair(0, 45), {1, 50}, {2, 4}, {0, 0}}) {
        SendImageCommand(DEV_CMD_IR_SET_PROPERTY, index, window, step);
        EXPECT_EQ(PIDriver::SettingsOf(GetDevice(index)).focus, position);
    }
    EXPECT_TRUE(Eventually([&] { return cameras->focus == 0; }));
    cameras->focus = -2;
    SendImageCommand(DEV_CMD_IR_SET_PROPERTY, index, window, 1);
    EXPECT_EQ(PIDriver::SettingsOf(GetDevice(index)).focus, 0);

    // The program ends with the window open.
    SendDeviceCommand(DEV_CMD_FREE_DEVICE_DATA, index);
    EXPECT_TRUE(cameras->open.empty());
}

TEST(PIDeviceInfo, KeepTheirLines)
{
    const QByteArray lines = "320,240,0,50.000000,1.000000,1.000000,0,20.000000,0,0,0,0,0,0\r\n0\n\n" +
                             PIDeviceInfo().image.FormatSettingsText();
    EXPECT_EQ(FormatLocalLines(PIDeviceInfo()), lines);
    const QByteArray others = "64,48,0,45.000000,0.900000,0.800000,1,25.000000,0,0,0,0,0,0\r\n12\n\n" +
                              PIDeviceInfo().image.FormatSettingsText();
    LocalLinesReader reader(others);
    PIDeviceInfo settings;
    settings.Read(reader);
    EXPECT_EQ(FormatLocalLines(settings), others);
}
