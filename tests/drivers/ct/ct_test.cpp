#include "drivers/ct/ct_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/outage.h"
#include "support/scan_texts.h"

#include <gtest/gtest.h>

namespace {

constexpr int ComNumber = 7;

/// Station 5 on the line. Its answers come in pieces.
class CT : public testing::Test {
protected:
    CT()
    {
        device.secAddress = 5;
        device.timeout = 1;
        Answer();
    }
    ~CT() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Answer()
    {
        line.Serve(
            [this](const QByteArray& request) {
                requests += request.toHex() + ' ';
                const QByteArray answer = QByteArray::fromHex(answers.value(request.toHex()));
                line.Write(answer.first(std::min<qsizetype>(answer.size(), 1)));
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
                return answer.sliced(std::min<qsizetype>(answer.size(), 1));
            },
            "");
    }

    QString Measure(const std::array<bool, 3>& read)
    {
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        CTDriver::SettingsOf(device).channelRead = read;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index);
        SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index);
        requests.clear();
        return PollDevice(index) == DEV_STATUS_DONE ? ScanText(device) : "no scan";
    }

    TestEngine engine;
    PtyPeer line{ComNumber};
    QHash<QByteArray, QByteArray> answers{{"b50e", "0001c8"}, {"b501", "04b0"}, {"b502", "0000"}, {"b503", "03e8"}};
    QByteArray requests;
    const int index = WireToCom(engine.devices.Add(DeviceType::CT, 3), ComNumber, InterfaceType::RS422A);
    DeviceInterfaceData& device = GetDevice(index);
};

} // namespace

TEST_F(CT, AStationThatDoesNotExistGivesNoValuesOfAnother)
{
    for (const char* request : {"01", "0e"})
        answers[QByteArray("05") + request] = "04b0";
    device.secAddress = 85;
    EXPECT_EQ(Measure({true, false, false}), "no scan");
}

TEST_F(CT, TellsTheTemperaturesThatAreRead)
{
    EXPECT_TRUE(CheckDeviceCommunication(index));
    EXPECT_EQ(Measure({true, true, true}), "Target°C:20 Head°C:-100 Box°C:0");
    EXPECT_EQ(requests, "b501 b502 b503 ");
    EXPECT_EQ(Measure({false, true, false}), "TargetSKIP:(4) Head°C:-100 BoxSKIP:(4)");
    EXPECT_EQ(requests, "b502 ");
    EXPECT_EQ(Measure({}), "TargetSKIP:(4) HeadSKIP:(4) BoxSKIP:(4)");
    EXPECT_EQ(requests, "");
}

TEST_F(CT, AStrayByteBeforeAnAnswerMakesNoValue)
{
    Measure({true, false, false});
    line.StopServing();
    device.retries = 0;
    device.pollStep = 0;
    SendDeviceCommand(DEV_CMD_GET_DATA, index);
    line.Read(2);
    for (const QByteArray& part : {QByteArray("\xFF\x04"), QByteArray("\xB0")}) {
        const int before = std::max(PollDeviceReceiveBuffer(index), 0);
        line.Write(part);
        EXPECT_TRUE(Eventually([&] { return PollDeviceReceiveBuffer(index) == before + part.size(); }));
        EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DATA, index), DEV_STATUS_BUSY);
    }
    EXPECT_TRUE(Eventually([this] {
        engine.clock.Advance(0.1);
        return SendDeviceCommand(DEV_CMD_GET_DATA, index) == DEV_STATUS_ERROR;
    }));
}

TEST_F(CT, HalfAnAnswerBehindAStrayByteMakesNoValue)
{
    Measure({true, false, false});
    const auto measure = [this](QByteArrayList replies) {
        line.Serve([&replies](const QByteArray&) { return QByteArray::fromHex(replies.takeFirst()); }, "");
        const DeviceStatus status = PollDevice(index);
        line.StopServing();
        EXPECT_EQ(replies, QByteArrayList());
        return status == DEV_STATUS_DONE ? GetScanValue(GetScanRecord(device, 0), 0).value : -1;
    };
    EXPECT_FLOAT_EQ(measure({"ff04", "04b1"}), 20.1f);
    EXPECT_FLOAT_EQ(measure({"04b2"}), 20.2f);
    // A step that is real.
    EXPECT_FLOAT_EQ(measure({"0898", "0899"}), 120.1f);
    EXPECT_FLOAT_EQ(measure({"0898"}), 120);
    device.retries = 2;
    EXPECT_FLOAT_EQ(measure({"", "ff0420", "ff0420"}), -1);
}

TEST_F(CT, ComesBackAfterASilence)
{
    const Outage outage(engine, index, [this](bool isPresent) {
        if (isPresent)
            Answer();
        else
            line.StopServing();
    });
    EXPECT_FLOAT_EQ(outage.lastValue, 20);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
}

TEST(CTSettings, KeepTheirLines)
{
    const QByteArray lines = "3,0,0,0,0,0\r\n1;0;1;\r\n";
    LocalLinesReader reader(lines);
    CTDeviceSettings settings;
    settings.Read(reader);
    EXPECT_TRUE(settings.channelRead[2]);
    EXPECT_EQ(FormatLocalLines(settings), lines);
}
