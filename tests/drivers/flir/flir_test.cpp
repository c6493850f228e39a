#include "drivers/flir/flir_driver.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "platform/library.h"
#include "support/child_process.h"
#include "support/flir_stand_in.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QLockFile>

#include <gmock/gmock.h>

using testing::Contains;
using testing::ElementsAre;

namespace {

constexpr double Patience = 600; ///< of the test's clock, which runs ahead
constexpr double ShortTimeout = 0.2;
constexpr char OwnAddress[] = "127.0.0.1";

class Flir : public testing::Test {
protected:
    int Add(DeviceType type)
    {
        const int index = engine.devices.Add(type);
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_CONTINUE);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        GetDevice(index).timeout = Patience;
        return index;
    }

    static FlirSettings& Settings(int index) { return FlirDriver::SettingsOf(GetDevice(index)); }
    static float Value(int index) { return GetScanValue(GetScanRecord(GetDevice(index), 0), 0).value; }

    static bool DeliversAgain(int index)
    {
        return Eventually([index] { return PollDevice(index) == DEV_STATUS_DONE; });
    }

    ScriptedPrompts user;
    TestEngine engine;
};

class ControlledFlir : public Flir {
protected:
    ControlledFlir()
    {
        QFile::link(StandInFolder() + "/libflir_control.so", TestPath("flircontrol.so"));
        FlirStandIn* (*getStandIn)() = nullptr;
        if (!m_library.Load(TestPath("flircontrol.so")) || !m_library.Resolve("StandInFlir", getStandIn))
            throw std::runtime_error("the stand-in is missing");
        standIn = getStandIn();
        std::destroy_at(standIn);
        std::construct_at(standIn);
    }

    int AddReachable(DeviceType type)
    {
        const int index = Add(type);
        Settings(index).connectionKind = FlirConnection::File;
        Settings(index).connectionText = "/a.seq";
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        GetDevice(index).timeout = Patience;
        return index;
    }

    std::vector<std::string> TakeCalls() const
    {
        const std::scoped_lock lock(standIn->mutex);
        return std::exchange(standIn->calls, {});
    }

    FlirStandIn* standIn = nullptr;

private:
    platform::Library m_library;
};

} // namespace

TEST(FlirSettings, ConvertsTenthsOfAKelvin)
{
    const std::array<std::uint16_t, 4> raw = {2731, 2732, 3731, 65535};
    std::array<std::int16_t, 4> converted = {};
    ConvertFlirRawFrame(raw, converted, FlirUnit::Celsius);
    EXPECT_THAT(converted, ElementsAre(0, 0, 999, 32767));
    ConvertFlirRawFrame(raw, converted, FlirUnit::Fahrenheit);
    EXPECT_THAT(converted, ElementsAre(319, 320, 2119, 32767));
    ConvertFlirRawFrame(raw, converted, FlirUnit::Kelvin);
    EXPECT_THAT(converted, ElementsAre(2731, 2732, 3731, 32767));
}

TEST_F(Flir, AnA325MeasuresOverGigEVisionAndIsFoundAgain)
{
    // The port of a GigE camera is fixed.
    QLockFile port(QDir::tempPath() + "/zelk-gige-camera");
    ASSERT_TRUE(port.lock());
    const auto switchOn = [] {
        return std::make_unique<ChildProcess>("arv-fake-gv-camera-0.8", QStringList{"-i", OwnAddress});
    };
    auto camera = switchOn();
    const int index = Add(DeviceType::A325);
    Settings(index).connectionText = OwnAddress;
    Settings(index).unitCode = FlirUnit::Kelvin;
    ASSERT_TRUE(Eventually([index] { return SendDeviceCommand(DEV_CMD_TEST_DEVICE, index) == DEV_STATUS_CONTINUE; }));
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    EXPECT_EQ(GetDevice(index).serial, "GV01");
    ASSERT_EQ(GetDevice(index).channelInfo.size(), 1u);
    EXPECT_EQ(GetDevice(index).channelInfo[0].unit, "K");

    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    const ThermoViewSettings& image = Settings(index).image;
    EXPECT_EQ(image.width, 512);
    EXPECT_EQ(image.zones.at(0).x2, 511);
    // Each image is a ramp whose pixels end with the same eight bits, and each column is one step higher.
    const auto expectRamp = [&] {
        ThermalFrame frame;
        ASSERT_TRUE(image.frameBuffer->CopyTo(frame));
        int steps = 0;
        for (int column = 1; column < image.width; ++column) {
            const float left = image.PixelValue(frame.pixels, column - 1, 7);
            const float right = image.PixelValue(frame.pixels, column, 7);
            ASSERT_TRUE(right - left == 256 || right == 32767 || right < left) << left << ' ' << right;
            steps += right - left == 256;
        }
        EXPECT_GT(steps, 100);
    };
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    expectRamp();

    camera->Kill();
    GetDevice(index).timeout = ShortTimeout;
    ASSERT_TRUE(Eventually([index] { return PollDevice(index) == DEV_STATUS_ERROR; }));
    EXPECT_EQ(GetDevice(index).openState, OpenState::Blocked);
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    GetDevice(index).timeout = Patience;
    camera = switchOn();
    ASSERT_TRUE(Eventually([&] {
        engine.clock.Advance(1);
        return PollDevice(index) == DEV_STATUS_DONE;
    }));
    EXPECT_EQ(GetDevice(index).openState, OpenState::Open);
    expectRamp();
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(Flir, WithoutItsLibraryAModelIsRefused)
{
    const int index = engine.devices.Add(DeviceType::A40);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_SET_DEFAULTS, index), DEV_STATUS_ERROR);
    EXPECT_THAT(user.shown, Contains(QString("Necessary runtime DLLs not found!")));
}

TEST_F(ControlledFlir, IsSetUpAndMeasuresInTheUsersUnit)
{
    const int index = AddReachable(DeviceType::A20);
    EXPECT_EQ(Settings(index).image.zones.at(0).x2, 159);
    Settings(index).unitCode = FlirUnit::Fahrenheit;
    Settings(index).objectEmissivity = 0.9f;
    Settings(index).image.rangeIndex = 2;
    Settings(index).image.zones[0].SetRect(0, 0, 3, 0);
    standIn->emptyImages = 2;
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    // Once for the range, and once for each empty image.
    const std::string connect = "connect 5 2 0 /a.seq";
    const std::string file = "text 53 /a.seq";
    EXPECT_THAT(TakeCalls(), ElementsAre(connect, file, "disconnect", connect, file, "disconnect", connect, file,
                                         "disconnect", connect, file));
    EXPECT_EQ(standIn->numbers[12], 2);
    EXPECT_FLOAT_EQ(static_cast<float>(standIn->numbers[3]), 0.9f);
    const ThermoViewSettings& image = Settings(index).image;
    EXPECT_EQ(image.width, FlirStandIn::Width);
    EXPECT_NEAR(image.scaleMin, 32, 1e-3);
    EXPECT_NEAR(image.scaleMax, 932, 1e-3);

    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_NEAR(Value(index), (301.5 - 273.15) * 1.8 + 32, 1e-3);

    DeviceCommandBlock focus(DEV_CMD_IR_SET_PROPERTY, index);
    for (const int direction : {0, 1, 2}) {
        focus.parameter = direction;
        ProcessDeviceCommand(nullptr, focus);
    }
    EXPECT_TRUE(Eventually([this] { return !TakeCalls().empty(); }));
    EXPECT_EQ(standIn->numbers[14], 200);
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
    EXPECT_THAT(TakeCalls(), ElementsAre("disconnect"));
}

TEST_F(ControlledFlir, ReplaysAFileWhoseFolderHasGreekLetters)
{
    const int index = AddReachable(DeviceType::A20);
    const QString path = TestPath("Θερμό/a.seq");
    WriteTestFile(path, {});
    Settings(index).connectionText = path;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_IR_CONNECT, index), DEV_STATUS_CONTINUE);
    EXPECT_THAT(TakeCalls(), Contains("text 53 " + path.toStdString()));
    SendDeviceCommand(DEV_CMD_IR_DISCONNECT, index);
}

TEST_F(ControlledFlir, CamerasDoNotWaitForOneAnother)
{
    const int first = AddReachable(DeviceType::A20);
    const int second = AddReachable(DeviceType::A20);
    for (const int index : {first, second})
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_IR_CONNECT, index), DEV_STATUS_CONTINUE);
    for (const int index : {first, second})
        SendDeviceCommand(DEV_CMD_IR_DISCONNECT, index);
}

TEST_F(ControlledFlir, OneOnTheNetworkAndAnA320ComeBackByThemselves)
{
    const int lasting = AddReachable(DeviceType::SC640);
    const int returning = AddReachable(DeviceType::A320);
    const int onNetwork = AddReachable(DeviceType::A40);
    Settings(onNetwork).connectionKind = FlirConnection::Ethernet;
    Settings(onNetwork).connectionText = OwnAddress;
    for (const int index : {lasting, returning, onNetwork}) {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
        GetDevice(index).timeout = ShortTimeout;
        standIn->sendsImages = false;
        EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
        standIn->sendsImages = true;
        GetDevice(index).timeout = Patience;
    }
    EXPECT_TRUE(DeliversAgain(returning));
    EXPECT_TRUE(DeliversAgain(onNetwork));
    engine.clock.Advance(60);
    EXPECT_EQ(PollDevice(lasting), DEV_STATUS_ERROR);
    EXPECT_EQ(GetDevice(lasting).openState, OpenState::Blocked);
    for (const int index : {lasting, returning, onNetwork})
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);

    standIn->present = false;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, returning), DEV_STATUS_ERROR);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, returning), DEV_STATUS_ERROR);
    DeviceCommandBlock info(DEV_CMD_GET_DEVICE_INFO, returning);
    ProcessDeviceCommand(nullptr, info);
    EXPECT_EQ(info.status, DEV_STATUS_ERROR);
    EXPECT_EQ(info.text, "") << "would be shown as the reason";
}
