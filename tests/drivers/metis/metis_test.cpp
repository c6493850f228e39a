#include "drivers/metis/metis_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/communication_test.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "support/outage.h"
#include "support/scan_texts.h"

#include <gtest/gtest.h>

namespace {

constexpr int ComNumber = 7;

/// Station 1 on the line. It answers the commands of its table, and the settings.
class Metis : public testing::Test {
protected:
    Metis()
    {
        device.secAddress = 1;
        device.timeout = 1;
        Answer();
    }
    ~Metis() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Answer()
    {
        line.Serve(
            [this](const QByteArray& request) {
                commands += request.trimmed() + ' ';
                const QByteArray answer = answers.value(request.trimmed(), "0") + '\r';
                line.Write(answer.first(1));
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
                return answer.sliced(1);
            },
            "\r");
    }

    void Prepare()
    {
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    TestEngine engine;
    PtyPeer line{ComNumber};
    QHash<QByteArray, QByteArray> answers{{"01sn", "4711"}, {"01ve", "5512"},   {"01ms", "2345"}, {"01gt", "25"},
                                          {"01kt1", "-15"}, {"01kt2", "88881"}, {"01dd", "12000"}};
    QByteArray commands;
    const int index = WireToCom(engine.devices.Add(DeviceType::Metis), ComNumber, InterfaceType::RS422A);
    DeviceInterfaceData& device = GetDevice(index);
    MetisSettings& settings = MetisDriver::SettingsOf(device);
};

} // namespace

TEST_F(Metis, TellsItsValuesOneAfterAnother)
{
    EXPECT_TRUE(CheckDeviceCommunication(index));
    settings.channelEnabled.fill(true);
    commands.clear();
    Prepare();
    EXPECT_EQ(device.serial, "4711");
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "Target°C:234.5 Device°C:25 K1°C:-1.5 K2°C:(2) OD:12");
    EXPECT_EQ(commands, "01sn 01ve 01em00 01ez4 01ms 01gt 01kt1 01kt2 01dd ");

    answers["01ms"] = "77770";
    answers["01gt"] = "?";
    answers["01kt1"] = "";
    answers["01dd"] = "12001";
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "Target°C:(1) Device°C:(4) K1°C:(4) K2°C:(2) OD:(1)");
}

TEST_F(Metis, AnOlderOneCallsTheDensityOtherwise)
{
    answers["01sn"] = "4711\r5512"; // What follows an answer is not the next.
    answers["01ve"] = "5412";
    answers["01od"] = "1500";
    settings.channelEnabled = {false, false, false, false, true};
    settings.emissivityPercent = 95;
    Prepare();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(ScanText(device), "OD:1.5");
    EXPECT_TRUE(commands.contains("01em95 "));
}

TEST_F(Metis, WithoutAValueToReadIsDoneAtOnce)
{
    settings.channelEnabled.fill(false);
    Prepare();
    commands.clear();
    EXPECT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_EQ(device.scanCount, 0);
    EXPECT_EQ(commands, "");
}

TEST_F(Metis, ComesBackAfterASilence)
{
    const Outage outage(engine, index, [this](bool isPresent) {
        if (isPresent)
            Answer();
        else
            line.StopServing();
    });
    EXPECT_FLOAT_EQ(outage.lastValue, 234.5f);
    EXPECT_GE(outage.missedScans, 5);
    EXPECT_EQ(outage.scansLostByOthers, 0);
    EXPECT_EQ(commands.count("01em00 01ez4 "), 2) << "the pyrometer may have been replaced";
}

TEST(MetisSettings, KeepTheirLines)
{
    const QByteArray lines = "5,95,6,1,0,0,0,0,0\r\n1;0;1;0;1;\r\n";
    LocalLinesReader reader(lines);
    MetisSettings settings;
    settings.Read(reader);
    EXPECT_EQ(settings.EnabledValues().size(), 3u);
    EXPECT_EQ(FormatLocalLines(settings), lines);

    const QByteArray wild = "5,101,7,2\r\n";
    LocalLinesReader wildReader(wild);
    MetisSettings defaults;
    defaults.Read(wildReader);
    EXPECT_EQ(FormatLocalLines(defaults), FormatLocalLines(MetisSettings()));
}
