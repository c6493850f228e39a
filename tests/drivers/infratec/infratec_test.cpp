#include "drivers/infratec/infratec_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "support/camera_library.h"
#include "support/peers.h"
#include "support/scan_texts.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"

#include <gtest/gtest.h>

namespace {

class InfraTec : public testing::Test {
protected:
    InfraTec()
    {
        prompts.choices = {0};
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CONTINUE);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        cameras->TakeCalls();
        cameras->numbers.clear();
    }
    ~InfraTec() override
    {
        cameras->hangs = false;
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    }

    QString Measure() { return PollDevice(index) == DEV_STATUS_DONE ? ScanText(device) : "no scan"; }

    TestEngine engine;
    CameraLibrary cameras{"irbgrab.so", "infratec"};
    ScriptedPrompts prompts;
    const int index = engine.devices.Add(DeviceType::VARIOCAM);
    DeviceInterfaceData& device = GetDevice(index);
};

} // namespace

TEST_F(InfraTec, MeasuresInDegreesThroughFailuresAndAHangingLibrary)
{
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(cameras->TakeCalls(), "init0 init0 init0 ");
    EXPECT_EQ(Measure(), "Z1°C:30.25");
    cameras->sendsImages = false;
    EXPECT_EQ(Measure(), "no scan");
    cameras->sendsImages = true;
    EXPECT_EQ(Measure(), "Z1°C:30.25");

    cameras->hangs = true;
    EXPECT_EQ(Measure(), "no scan");
    EXPECT_EQ(Measure(), "no scan");
    cameras->hangs = false;
    EXPECT_EQ(Measure(), "Z1°C:30.25");
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_EQ(cameras->TakeCalls(), "close0 ");
}

TEST_F(InfraTec, AWindowShowsTheImagesOfASimulatorSooner)
{
    InfraTecSettings& settings = InfraTecDriver::SettingsOf(device);
    settings.sourceName = "ir Simulator";
    cameras->numbers[1] = 5; // It is ready at the first attempt.
    ThermoViewSettings window = settings.image;
    ASSERT_EQ(SendImageCommand(DEV_CMD_IR_CONNECT, index, window), DEV_STATUS_CONTINUE);
    EXPECT_EQ(cameras->TakeCalls(), "init1 ");
    EXPECT_EQ(window.frameInterval, 0.1);
    ASSERT_TRUE(Eventually([&] { return SendImageCommand(DEV_CMD_IR_GET_FRAME, index, window) == DEV_STATUS_DONE; }));
    ThermalFrame frame;
    ASSERT_TRUE(window.frameBuffer->CopyTo(frame));
    EXPECT_FLOAT_EQ(window.PixelTemperature(frame.pixels, 3, 1), 23.5f);
    SendImageCommand(DEV_CMD_IR_DISCONNECT, index, window);
    EXPECT_EQ(device.openState, OpenState::Closed);
}

TEST_F(InfraTec, WithoutACameraThereIsNoDevice)
{
    for (const bool isPresent : {false, true}) {
        prompts.shown.clear();
        prompts.choices = {0};
        cameras->isPresent = isPresent;
        cameras->sendsImages = false;
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_ERROR);
        EXPECT_EQ(prompts.shown.join(' '), "No camera found!");
        EXPECT_FALSE(device.driverSettings);
    }
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_ERROR);
}

TEST(InfraTecSettings, KeepTheirLines)
{
    const QByteArray lines =
        "64,48,0,-20.000000,120.000000,0,0,0,0,0\r\nVarioCAM 7\n\n\n" + InfraTecSettings().image.FormatSettingsText();
    LocalLinesReader reader(lines);
    InfraTecSettings settings;
    settings.Read(reader);
    EXPECT_EQ(settings.sourceName, "VarioCAM 7");
    EXPECT_EQ(FormatLocalLines(settings), lines);
}
