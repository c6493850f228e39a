#include "drivers/dias/dias_cameras.h"
#include "drivers/dias/dias_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/thermal/image_file_names.h"
#include "engine/project/thermal/project_images.h"
#include "support/camera_library.h"
#include "support/peers.h"
#include "support/recording_plant.h"
#include "support/scan_texts.h"

#include <gmock/gmock.h>

using testing::SizeIs;

namespace {

class Dias : public RecordingPlant {
protected:
    Dias() { cameras->TakeCalls(); }
    ~Dias() override { cameras->hangs = false; }

    /// Chooses a camera by its place in the list, or a recording.
    int Add(std::optional<int> camera)
    {
        const int index = engine.devices.Add(DeviceType::PYROVIEW);
        user.answers = {camera ? REQ_YES : REQ_NO};
        user.choices = {camera.value_or(0)};
        user.files = {{"C:\\IR\\oven.ird"}};
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CONTINUE);
        return index;
    }

    static DeviceStatus Prepare(int index)
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        return SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index);
    }

    static QString Measure(int index)
    {
        return PollDevice(index) == DEV_STATUS_DONE ? ScanText(GetDevice(index)) : "no scan";
    }

    CameraLibrary cameras{"diascam.so", "dias"};
};

} // namespace

TEST_F(Dias, AnAreaCameraHasItsZonesBesideItsOwnValues)
{
    const int index = Add(0);
    EXPECT_EQ(GetDevice(index).serial, "PYROVIEW 192");
    DiasSettings& settings = DiasDriver::SettingsOf(GetDevice(index));
    settings.frames = 2;
    settings.image.rangeIndex = 3;
    ASSERT_EQ(Prepare(index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(settings.image.height, 2 * CameraStandIn::Height);
    EXPECT_EQ(cameras->numbers[402], 3);
    // The zone still covers the first frame alone. Its values are whole degrees.
    EXPECT_EQ(Measure(index), "CT°C:31.5 CT_OK:7 ST°C:(1) ST_OK:0 Z1°C:30");

    cameras->sendsImages = false;
    const double start = GetPerformanceSeconds();
    EXPECT_EQ(Measure(index), "no scan");
    EXPECT_NEAR(GetPerformanceSeconds() - start, 5, 0.1);
    cameras->sendsImages = true;
    EXPECT_NE(Measure(index), "no scan");
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_THAT(cameras->open, SizeIs(0));
}

TEST_F(Dias, EveryPixelOfASingleLineIsAChannel)
{
    const int index = Add(1);
    DeviceInterfaceData& device = GetDevice(index);
    EXPECT_EQ(device.type, DeviceType::PYROLINE);
    DiasDriver::SettingsOf(device).image.imageFlags = {ThermalImageFlag::RotateLeft, ThermalImageFlag::FlipHorizontal};
    cameras->firstPixel = 60001;
    ASSERT_EQ(Prepare(index), DEV_STATUS_CONTINUE);
    const QString values = Measure(index);
    EXPECT_EQ(device.scanChannelCount, 4 + CameraStandIn::Width);
    EXPECT_TRUE(values.startsWith("CT°C:31.5 CT_OK:7 ST°C:(1) ST_OK:0 1°C:35 2°C:34 ")) << values.toStdString();
    EXPECT_TRUE(values.endsWith(" 15°C:21 16°C:(1)")) << values.toStdString();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(Dias, RecordingsThatPlayHaveNumbersOfTheirOwn)
{
    const int first = Add({});
    const int second = Add({});
    const int third = Add({});
    cameras->TakeCalls();
    ASSERT_EQ(Prepare(first), DEV_STATUS_CONTINUE);
    ASSERT_EQ(Prepare(second), DEV_STATUS_CONTINUE);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, first);
    ASSERT_EQ(Prepare(third), DEV_STATUS_CONTINUE);
    EXPECT_TRUE(Measure(second).endsWith("Z1°C:30"));
    EXPECT_TRUE(Measure(third).endsWith("Z1°C:30"));
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, second);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, third);
}

TEST_F(Dias, ReportsACameraThatAnnouncesNothingAnyMore)
{
    const int index = Add(0);
    DeviceInterfaceData& device = GetDevice(index);
    device.trigger = true;
    device.timeout = 30;
    ASSERT_EQ(Prepare(index), DEV_STATUS_CONTINUE);
    device.inUse = true;
    platform::Library library;
    void (*announce)(int) = nullptr;
    ASSERT_TRUE(library.Load(TestPath("diascam.so")) && library.Resolve("AnnounceImage", announce));
    engine.clock.Advance(25);
    announce(1);
    engine.clock.Advance(25);
    CheckDiasCameras();
    EXPECT_EQ(device.consecutiveErrors, 0);
    engine.clock.Advance(10);
    CheckDiasCameras();
    EXPECT_GT(device.consecutiveErrors, 0);
    device.inUse = false;
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(Dias, ItsRawImagesReplayAsTemperatures)
{
    const int index = Add(0);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    // A window that shows the camera hands it over.
    ThermoViewSettings window = DiasDriver::SettingsOf(GetDevice(index)).image;
    ASSERT_EQ(SendImageCommand(DEV_CMD_IR_CONNECT, index, window), DEV_STATUS_CONTINUE);
    const auto recorder = engine.MakeProject(index, "Images");
    ASSERT_EQ(engine.Start(*recorder), StartResult::Started);
    // The clock stands while the camera is being asked.
    ASSERT_TRUE(Eventually([&] {
        engine.clock.Advance(GetDevice(index).pollStart ? 0 : 0.125);
        engine.Pass();
        return recorder->run.scanCount >= 3;
    }));
    engine.Stop(*recorder);
    SendImageCommand(DEV_CMD_IR_DISCONNECT, index, window);
    const QStringList files = ListIRImageFiles(recorder->files.dataFile);
    ASSERT_THAT(files, SizeIs(1));
    ThermoViewSettings replay;
    replay.project = recorder.get();
    replay.deviceName = GetDevice(index).name;
    replay.sourcePath = files[0];
    ASSERT_EQ(LoadProjectImages(replay), ImageIndexResult::Ok);
    EXPECT_EQ(replay.imageCount, 3);
    ThermalFrame frame;
    ASSERT_TRUE(replay.ReadImage(2, frame));
    EXPECT_FLOAT_EQ(replay.PixelTemperature(frame.pixels, 3, 1), 23.5f);
}

TEST_F(Dias, WithoutACameraThereIsNoDevice)
{
    const int present = Add(0);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, present), DEV_STATUS_CONTINUE);
    const int index = engine.devices.Add(DeviceType::PYROVIEW);
    cameras->isPresent = false;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, present), DEV_STATUS_ERROR);
    user.answers = {REQ_YES};
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CANCELLED);
    EXPECT_EQ(user.shown.last(), "No camera found!");
    EXPECT_FALSE(GetDevice(index).driverSettings);
}

TEST(DiasSettings, KeepTheirLines)
{
    const QByteArray lines = "1,16,12,0,2,3,4,21.500000,1,6,0.000000,500.000000,9,0,0,0,0,0\r\nC:\\a.ird\n\n" +
                             DiasSettings().image.FormatSettingsText();
    LocalLinesReader reader(lines);
    DiasSettings settings;
    settings.Read(reader);
    EXPECT_EQ(settings.image.height, 36);
    EXPECT_EQ(FormatLocalLines(settings), lines);
}

TEST(DiasSettings, ADamagedWidthMakesNoEndOfChannels)
{
    TestEngine engine;
    DeviceInterfaceData& device = GetDevice(engine.devices.Add(DeviceType::PYROLINE));
    LocalLinesReader reader(QByteArrayView("0,2000000000,-5,0,1,1,1\r\n\n\n"));
    DiasDriver::SettingsOf(device).Read(reader);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, 0);
    EXPECT_EQ(device.channels, 4 + 65535);
}
