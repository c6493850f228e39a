#include "engine/devices/connection/device_connection.h"

#include "common/connector.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/device_hooks.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_types.h"
#include "support/test_clock.h"
#include "wired_devices.h"

#include <QDeadlineTimer>

#include <gtest/gtest.h>

#include <array>

namespace {

QByteArray Echo(const QByteArray& line)
{
    return line;
}

bool Answers(int index)
{
    StringToDevice(index, "PING\n");
    return StringFromDevice(index, 80) == "PING\n";
}

class DeviceConnection : public testing::Test {
protected:
    TestDevices devices;
};

TEST_F(DeviceConnection, TwoDevicesTakeTurnsOnAComPortAndTheLastClosesIt)
{
    PtyPeer line(3);
    line.Serve(Echo);
    const int first = WireToCom(devices.Add(DeviceType::ALLDRV), 3);
    const int second = WireToCom(devices.Add(DeviceType::ALLDRV), 3, InterfaceType::RS232A);
    ASSERT_EQ(OpenDevice(first), OpenResult::Ok);
    EXPECT_EQ(OpenDevice(second), OpenResult::Busy);
    EXPECT_TRUE(Answers(first));
    {
        TestClock clock;
        const std::jthread time([&clock](const std::stop_token& stop) {
            while (!stop.stop_requested())
                clock.Advance(0.1);
        });
        EXPECT_EQ(OpenDeviceWait(second), OpenResult::Busy) << "and does not wait for ever";
    }

    std::jthread other([first] { DeselectDevice(first); });
    ASSERT_EQ(OpenDeviceWait(second), OpenResult::Ok);
    other.join();
    EXPECT_EQ(SelectDevice(first, 0.02), OpenResult::Busy);
    CloseDevice(first);
    // The measurement takes the port over from a dialogue, and must not wait for input from then on.
    EXPECT_EQ(OpenDevice(first, OpenForMeasurement), OpenResult::Ok);
    std::array<std::uint8_t, 8> input{};
    SetDeviceReceiveBuffer(first, input);
    const QDeadlineTimer oneWait(static_cast<int>(LongTimeout * 1000));
    EXPECT_EQ(PollDeviceReceiveBuffer(first), 0);
    EXPECT_FALSE(oneWait.hasExpired());
    CloseDevice(first);
    EXPECT_TRUE(Answers(second));
    CloseDevice(second);
    EXPECT_FALSE(FindComPort(3)->IsOpen());
}

TEST_F(DeviceConnection, AStationIsAddressedAndMustEchoThat)
{
    PtyPeer line(3);
    line.Serve([](const QByteArray& request) { return request.contains("05") ? request : "E1\r\n"; });
    const int index = WireToCom(devices.Add(DeviceType::DR232), 3, InterfaceType::RS422A);
    GetDevice(index).secAddress = 5;
    ASSERT_EQ(OpenDevice(index), OpenResult::Ok);
    CloseDevice(index);
    EXPECT_EQ(line.Received(), "\033O 05\r\n\033C 05\r\n");

    GetDevice(index).secAddress = 6;
    EXPECT_EQ(OpenDevice(index), OpenResult::NotPossible);
    EXPECT_EQ(LastDeviceError(), "Unable to recognize device reply string!");
    EXPECT_FALSE(GetDevice(index).selected);
    EXPECT_FALSE(FindComPort(3)->IsOpen());
    EXPECT_EQ(MakeSelectString(devices.Add(DeviceType::HR1300), true), "\033C01\r\n");
}

TEST_F(DeviceConnection, DevicesAtOneAddressShareALinkThatOutlivesItsOwner)
{
    TcpPeer converter;
    converter.Serve(Echo);
    for (int index = 0; index < 3; ++index) {
        ASSERT_EQ(OpenDevice(WireToTcp(devices.Add(DeviceType::MODBUS), converter), OpenForMeasurement),
                  OpenResult::Ok);
        GetDevice(index).inUse = true;
    }
    for (int index = 0; index < 3; ++index) {
        EXPECT_TRUE(Answers(2));
        EXPECT_TRUE(Answers(index));
        CloseDevice(index);
        GetDevice(index).inUse = false;
        EXPECT_FALSE(IsNetDeviceConnected(index));
    }
    EXPECT_EQ(converter.ConnectionCount(), 1);
}

TEST_F(DeviceConnection, ABorrowerReconnectsByItselfOnlyWhenTheOwnerWillNot)
{
    TcpPeer converter;
    converter.Serve(Echo);
    TestClock clock;
    for (int index = 0; index < 2; ++index) {
        ASSERT_EQ(OpenDevice(WireToTcp(devices.Add(DeviceType::MODBUS), converter), OpenForMeasurement),
                  OpenResult::Ok);
        GetDevice(index).inUse = true;
    }
    EXPECT_EQ(ReconnectDevice(0), OpenResult::TooEarly);
    EXPECT_EQ(ReconnectDevice(1), OpenResult::NotPossible);
    GetDevice(0).suspendAtStart = SuspendMode::Skipped;
    EXPECT_TRUE(Eventually([&clock] { return clock.Advance(3), ReconnectDevice(1) == OpenResult::Ok; }));
    EXPECT_TRUE(Answers(1));
}

TEST_F(DeviceConnection, ALoginIsRepeatedFiveTimesAtMost)
{
    TcpPeer recorder;
    recorder.Serve(Echo);
    ScriptedDevice& device = devices.AddScripted();
    WireToTcp(0, recorder);
    device.Answer(DEV_CMD_LOGIN, DEV_STATUS_REPEAT_LOGIN);
    EXPECT_EQ(OpenDevice(0), OpenResult::RepeatLogin);
    EXPECT_EQ(device.Count(DEV_CMD_LOGIN), 6);
    device.Answer(DEV_CMD_LOGIN, DEV_STATUS_REFUSED);
    EXPECT_EQ(OpenDevice(0), OpenResult::LoginRefused);
    EXPECT_FALSE(IsNetDeviceConnected(0));
}

TEST_F(DeviceConnection, ABusDeviceRestsForThirtySecondsAndIsThenTriedByItself)
{
    TestClock clock;
    ScriptedDevice& device = devices.AddScripted();
    device.Record().interfaceType = InterfaceType::USB;
    device.Record().inUse = device.Record().pollStart = true;
    ASSERT_EQ(OpenDevice(0), OpenResult::Ok);
    EXPECT_EQ(ReconnectDevice(0), OpenResult::TooEarly);
    EXPECT_EQ(device.Record().lastStatus, DEV_STATUS_ERROR);
    EXPECT_EQ(OpenDevice(0), OpenResult::Failed) << "blocked";
    clock.Advance(29);
    EXPECT_EQ(ReconnectDevice(0), OpenResult::TooEarly);
    ReconnectBlockedDevices();
    EXPECT_EQ(device.Count(DEV_CMD_OPEN), 1);

    clock.Advance(31);
    ReconnectBlockedDevices();
    EXPECT_TRUE(IsDeviceOpen(0));
    EXPECT_EQ(device.Record().lastStatus, DEV_STATUS_CONTINUE);
    EXPECT_TRUE(device.Record().pollStart);
}

TEST_F(DeviceConnection, TheReopenGapIsWaitedOutButNeverLonger)
{
    TestClock clock;
    const int index = devices.AddSimulated();
    GetDevice(index).reopenGap = 2;
    for (const auto& [sinceClose, wait] : {std::pair{0.5, 1.5}, {3.0, 0.0}, {-3600.0, 2.0}}) {
        CloseDevice(index);
        clock.Set(GetDevice(index).closeTime + sinceClose);
        const double start = clock.MonotonicSeconds();
        OpenDevice(index);
        EXPECT_NEAR(clock.MonotonicSeconds() - start, wait, 0.002);
    }
    CloseDevice(index);
    const double start = clock.MonotonicSeconds();
    EXPECT_EQ(OpenDevice(index, OpenWithoutWaiting), OpenResult::Connecting);
    EXPECT_EQ(clock.MonotonicSeconds(), start);
}

TEST_F(DeviceConnection, ADeviceBorrowedFromTheMeasurementIsAlwaysGivenBackOpen)
{
    struct Measurement : DeviceMeasurementHooks {
        bool SuspendOnline(int index) override
        {
            ++GetDevice(index).onlineSuspendCount;
            GetDevice(index).heldOpenState = GetDevice(index).openState.load();
            return IsDeviceOpen(index);
        }
        void ResumeDevice(int index) override { --GetDevice(index).onlineSuspendCount; }
    } measurement;
    const Connection<DeviceMeasurementHooks> connection(measurement);
    PtyPeer line(3);
    for (int index = 0; index < 2; ++index)
        ASSERT_EQ(OpenDevice(WireToCom(devices.Add(DeviceType::ALLDRV), 3), OpenForMeasurement), OpenResult::Ok);

    SelectDevice(1);
    EXPECT_EQ(OpenDevice(0), OpenResult::Busy);
    DeselectDevice(1);
    EXPECT_EQ(OpenDevice(0), OpenResult::Ok);
    EXPECT_EQ(GetDevice(0).onlineSuspendCount, 1);
    CloseDevice(0);
    EXPECT_EQ(GetDevice(0).onlineSuspendCount, 0);
    EXPECT_TRUE(IsDeviceOpen(0));

    EXPECT_EQ(OpenDevice(0), OpenResult::Ok);
    CloseDevice(0, {.force = true, .resume = false}); // by a poll that was still under way
    CloseDevice(0);
    EXPECT_EQ(GetDevice(0).onlineSuspendCount, 0);

    for (const InterfaceType interfaceType : {InterfaceType::COMPORT, InterfaceType::ETHERNET}) {
        GetDevice(0).interfaceType = interfaceType;
        InitNetworkDevice(0);
        GetDevice(0).openState = OpenState::Open;
        EXPECT_EQ(OpenDevice(0), OpenResult::Ok);
        ReconnectDevice(0); // by such a poll that has failed
        EXPECT_EQ(GetDevice(0).onlineSuspendCount, 1) << "the dialogue still has it";
        CloseDevice(0);
        EXPECT_EQ(GetDevice(0).onlineSuspendCount, 0);
        GetDevice(0).reconnectFailTime = 0;
    }
}

TEST_F(DeviceConnection, FamiliesHaveTheirTcpPorts)
{
    using enum DeviceType;
    const std::tuple<DeviceType, int, int> cases[] = {{GM10, 80, 34434},         {KE2701, 0, 1394},    {KE2701, 1, 1},
                                                      {WT310, 1, 10001},         {WT310, 2, 2},        {MODBUS, 7, 7},
                                                      {Model34970A, 4001, 4001}, {DAQ970A, 4001, 5025}};
    for (const auto& [type, configured, used] : cases) {
        const int index = WireToCom(devices.Add(type), configured, InterfaceType::ETHERNET);
        InitNetworkDevice(index);
        EXPECT_EQ(GetDevice(index).address, used);
    }
}

} // namespace
