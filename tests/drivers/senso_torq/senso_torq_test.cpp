#include "drivers/senso_torq/senso_torq_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/device_recording.h"
#include "support/outage.h"
#include "support/scan_texts.h"

#include <gmock/gmock.h>

namespace {

constexpr int ComNumber = 6;

/// Answers only the one request that the meters know.
class SensoTorq : public testing::Test {
protected:
    SensoTorq()
    {
        WireToCom(index, ComNumber);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }
    ~SensoTorq() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Serve(const QByteArray& body, const char* pattern = "%02x")
    {
        int sum = 0;
        for (const char letter : body)
            sum ^= letter;
        ServeLine("$" + body + "*" + QByteArray(QString::asprintf(pattern, sum).toLatin1()) + "\r\n");
    }

    void ServeLine(const QByteArray& line)
    {
        meter.Serve([line](const QByteArray& request) { return request == "$10FF3F*74\r\n" ? line : QByteArray(); });
    }

    void Prepare()
    {
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    TestEngine engine;
    PtyPeer meter{ComNumber};
    const int index = engine.devices.Add(DeviceType::STorq, 13);
    DeviceInterfaceData& device = GetDevice(index);
};

TEST_F(SensoTorq, RecordsWhatTheReplyHasAndNoOldValues)
{
    Serve("M3412nFFf7FS00000080PE803I1", "%02X");
    EXPECT_TRUE(CheckDeviceCommunication(index));
    EXPECT_EQ(RecordDevice(engine, index), "46.6 -0.1 12.7 -214748 0.1 (4) (4) (4) (4) (4) 0.01 (4) (4)");
}

TEST_F(SensoTorq, AChecksumIsNoQuantityAndAWrongOneNoReply)
{
    SensoTorqDriver::SettingsOf(device).isOn[1] = false;
    device.channels = 3;
    // Its checksum, 4f, has the letter of the frequency.
    Serve("M01n02");
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "MNm:0.01 n1/min:(4) fHz:(4)");

    device.errorMode = 2;
    device.retries = 0;
    const qsizetype before = meter.Received().count('$');
    ServeLine("$M01n02*00\r\n");
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    EXPECT_EQ(meter.Received().count('$') - before, 3);
}

TEST_F(SensoTorq, ComesBackAfterAnOutageThatCostsOthersNothing)
{
    const QByteArray values = "M3412";
    Serve(values);
    device.timeout = 1;
    device.retries = device.errorMode = 0;
    const Outage outage(engine, index, [&](bool isPresent) {
        if (isPresent)
            Serve(values);
        else
            meter.StopServing();
    });
    EXPECT_FLOAT_EQ(outage.lastValue, 46.6f);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
}

TEST(SensoTorqSettings, AListOfFifteenSwitchesGivesThirteen)
{
    SensoTorqSettings settings;
    const QByteArray lines = "15,0,0,0,0,0\n" + QByteArray("0,0,0,0\n1,0,0,0\n").repeated(7) + "1,0,0,0\n";
    LocalLinesReader reader(lines);
    settings.Read(reader);
    LocalLinesWriter writer;
    settings.Write(writer);
    EXPECT_EQ(writer.Bytes(), "13,0,0,0,0,0\n" + QByteArray("0,0,0,0\n1,0,0,0\n").repeated(6) + "0,0,0,0\n");
}

} // namespace
