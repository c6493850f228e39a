#include "drivers/kit/management/device_editing.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/device_recording.h"
#include "support/logged_messages.h"
#include "support/outage.h"
#include "support/scan_texts.h"
#include "support/scripted_prompts.h"

#include <gmock/gmock.h>

namespace {

constexpr int ComNumber = 6;

/// Answers only the one request that the instruments know.
class Testo : public testing::Test {
protected:
    Testo()
    {
        WireToCom(index, ComNumber);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }
    ~Testo() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    /// Each channel is its unit code, two bytes of the value, the exponent and one more byte.
    static QByteArray MakeReply(const QByteArray& channels)
    {
        const char count = static_cast<char>(channels.size() / 5);
        const char length = static_cast<char>(13 + channels.size() + 2 - 8);
        return QByteArray("!\1\2\3\4") + length + "\1\1\1\1\1" + count + "\1" + channels + "\x55\xAA";
    }

    void Serve(const QByteArray& reply)
    {
        instrument.Serve(
            [=](const QByteArray& request) {
                return request == QByteArray::fromHex("12000000010155D1B7") ? reply : QByteArray();
            },
            "\xB7");
    }

    void Prepare()
    {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    ScriptedPrompts user;
    TestEngine engine;
    PtyPeer instrument{ComNumber};
    const int index = engine.devices.Add(DeviceType::TESTO645, 3);
    DeviceInterfaceData& device = GetDevice(index);
};

TEST_F(Testo, RecordsTheChannelsOfTheReply)
{
    Serve(MakeReply(QByteArray::fromHex("01FF38FF00"
                                        "0300070200"
                                        "0900050000")));
    EXPECT_TRUE(CheckDeviceCommunication(index));
    EXPECT_EQ(RecordDevice(engine, index), "-20 700 5");
    EXPECT_EQ(device.channelInfo[0].unit + device.channelInfo[1].unit + device.channelInfo[2].unit, "°C%");
    EXPECT_EQ(device.channelInfo[0].decimals, 1);
    EXPECT_EQ(device.channelInfo[1].decimals, 0);
}

TEST_F(Testo, AMissingChannelHasNoValueAndABadReplyNone)
{
    Serve(MakeReply(QByteArray::fromHex("01FF38FF00"
                                        "0300070000")));
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(GetScanValue(GetScanRecord(device, 0), 1).value, 7);
    EXPECT_EQ(GetScanValue(GetScanRecord(device, 0), 2).status, ValueStatus::NoData);

    device.retries = 0;
    for (const char* reply : {"3F010203040B010101010102", "2101020304050101010101FF0101"}) {
        Serve(QByteArray::fromHex(reply));
        EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR) << reply;
    }
}

TEST_F(Testo, AReadingInAnotherUnitIsNoValueUntilTheProgramKnowsTheUnit)
{
    Serve(MakeReply(QByteArray::fromHex("0100150000"
                                        "0300070000"
                                        "0900050000")));
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    // Somebody has switched the display to °F.
    Serve(MakeReply(QByteArray::fromHex("0200460000"
                                        "0300070000"
                                        "0900050000")));
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_FALSE(TheEngine().channelsUnknown[index]) << "one reply may be garbled";
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "1°C:(4) 2%:7 3:5");
    EXPECT_EQ(LoggedMessageKinds(), std::vector{MessageKind::DeviceConfigurationReadError});
    QueryDeviceInfo(index); // as the program does every minute while it does not know the channels
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "1°F:70 2%:7 3:5");
    EXPECT_FALSE(TheEngine().channelsUnknown[index]);
}

TEST_F(Testo, AnUnpluggedProbeLeavesItsChannelToNoOther)
{
    const QByteArray celsius = QByteArray::fromHex("0100150000");
    const QByteArray others = QByteArray::fromHex("0100230000"
                                                  "0300070000");
    Serve(MakeReply(celsius + others));
    Prepare();
    Serve(MakeReply(others));
    for (int scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
        if (TheEngine().channelsUnknown[index])
            QueryDeviceInfo(index); // as the program does every minute then
    }
    EXPECT_EQ(ScanText(device), "1°C:(4) 2°C:(4) 3%:(4)");
    Serve(MakeReply(celsius + others));
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "1°C:21 2°C:35 3%:7");

    // Only the first can be meant here.
    const QByteArray humidity = QByteArray::fromHex("0300070000");
    const QByteArray other = QByteArray::fromHex("0900050000");
    Serve(MakeReply(celsius + humidity + other));
    Prepare();
    Serve(MakeReply(celsius + other));
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "1°C:21 2%:(4) 3:(4)");

    // The first is gone, and the last shows another unit.
    Serve(MakeReply(celsius + others));
    Prepare();
    Serve(MakeReply(celsius + other));
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "1°C:(4) 2°C:(4) 3%:(4)");
}

TEST_F(Testo, ComesBackAfterAnOutageThatCostsOthersNothing)
{
    const QByteArray values = MakeReply(QByteArray::fromHex("01FF38FF00").repeated(3));
    Serve(values);
    device.timeout = 1;
    device.retries = device.errorMode = 0;
    const Outage outage(engine, index, [&](bool isPresent) {
        if (isPresent)
            Serve(values);
        else
            instrument.StopServing();
    });
    EXPECT_FLOAT_EQ(outage.lastValue, -20);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
}

TEST_F(Testo, SilenceAndAnInstrumentWithoutChannelsAreErrors)
{
    Serve(MakeReply({}));
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_EXCEPTION);
    EXPECT_TRUE(user.shown.join('\n').contains("No channels available!"));
    Serve({});
    device.timeout = ShortTimeout;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_ERROR);
}

} // namespace
