#include "common/time/clock.h"
#include "common/time/time_value.h"
#include "drivers/sms_receiver/gsm_modem.h"
#include "drivers/sms_receiver/sms_deliver_pdu.h"
#include "drivers/sms_receiver/sms_driver.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/config_text.h"
#include "engine/devices/config/local_config.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/last_device_error.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/startup/program_paths.h"
#include "support/scan_texts.h"
#include "support/test_engine.h"

#include <gmock/gmock.h>

using testing::IsEmpty;

namespace {

class SMSReceiver : public testing::Test {
protected:
    SMSReceiver()
    {
        index = WireToTcp(engine.devices.Add(DeviceType::SMSDRV, 0), peer);
        peer.Serve([this](const QByteArray& line) { return modem.Answer(line); });
    }
    ~SMSReceiver() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Prepare(const std::vector<SMSDRVChannelInfo>& channels)
    {
        SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
        SMSDriver::SettingsOf(GetDevice(index)).channels = channels;
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    }

    void Arrive(const QString& text, const QString& sender = "+4917123456")
    {
        modem.messages.append({encoder.Encode(sender, text, GetLocalTimeSeconds())});
    }

    /// A message from a service centre so many hours east of UTC, at its time of that day.
    void ArriveAt(const char* digits, char hours, const QString& text)
    {
        const TimeValue day = MakeTimeValue({.day = 27, .month = 10, .year = 2024, .hour = 1, .minute = 2});
        QByteArray pdu = encoder.Encode("1", text, day);
        const qsizetype at = pdu.indexOf("42017210200000");
        ASSERT_GE(at, 0) << pdu.constData();
        // The zone is in quarters of an hour, the lower digit first.
        modem.messages.append({pdu.replace(at + 6, 8, digits + QByteArray("00") + char('0' + 4 * hours) + '0')});
    }

    /// The scan, or "-" when projects are to skip it.
    QString Poll()
    {
        if (PollDevice(index) != DEV_STATUS_DONE)
            return "error";
        return std::exchange(GetDevice(index).discardScan, false) ? "-" : ScanText(GetDevice(index));
    }

    TestEngine engine;
    MessageEncoder encoder;
    GsmModem modem;
    TcpPeer peer;
    int index = 0;
};

} // namespace

TEST_F(SMSReceiver, ReadsMessagesThatAnotherProgramHasEncoded)
{
    const TimeValue time = MakeTimeValue({.day = 29, .month = 2, .year = 2028, .hour = 23, .minute = 59, .second = 58});
    for (const char* text : {"", "T=1.5", "1234567", "12345678", "Level 7; pump off, 160 letters follow "}) {
        for (const char* sender : {"+4917123456", "+491712345678", "12345"}) {
            const QByteArray pdu = encoder.Encode(sender, text, time);
            const auto message = SMSDeliverPdu::Decode(pdu);
            ASSERT_TRUE(message) << pdu.constData();
            EXPECT_EQ(message->text, text);
            EXPECT_EQ(message->sender, QString(sender).remove('+'));
            EXPECT_EQ(message->serviceCentre, "491710760000");
            EXPECT_EQ(message->time, time);
            for (qsizetype length = 0; length < pdu.size(); length += 2)
                EXPECT_FALSE(SMSDeliverPdu::Decode(pdu.first(length))) << length;
        }
    }
}

TEST_F(SMSReceiver, TakesTheValuesOfItsSenders)
{
    Prepare(
        {{.name = "T", .senderId = "4917", .searchText = "T=", .count = 2, .length = 5, .unit = "C"},
         {.name = "L", .senderId = "Station 2", .searchText = "L", .count = 1, .x1 = 4, .x2 = 20, .y1 = 0, .y2 = 100},
         {.name = "All"}});
    EXPECT_EQ(Poll(), "-");
    Arrive("T=1.5 T=22.75");
    EXPECT_EQ(Poll(), "TC:22.75 L:(4) All:(4)");
    EXPECT_THAT(modem.messages, IsEmpty());
    EXPECT_EQ(Poll(), "-");
    Arrive("7 station 2 L12", "12345");
    modem.messages.append({"0791garbage"});
    modem.comesMeanwhile = encoder.Encode("12345", "8", GetLocalTimeSeconds());
    EXPECT_EQ(Poll(), "TC:22.75 L:50 All:7");
    EXPECT_EQ(Poll(), "TC:22.75 L:50 All:8");
    EXPECT_THAT(modem.unknown, IsEmpty());

    SMSDriver::SettingsOf(GetDevice(index)).holdValues = false;
    Prepare({{.name = "A", .senderId = "11"}, {.name = "B", .senderId = "22"}});
    Arrive("1", "11");
    EXPECT_EQ(Poll(), "A:1 B:(4)");
    Arrive("2", "22");
    EXPECT_EQ(Poll(), "A:(4) B:2");

    Prepare({{.name = "C", .senderId = "+49 (171) 23-456"}});
    Arrive("3", "+4917123456");
    Arrive("4", "+4917123457");
    EXPECT_EQ(Poll(), "C:3");
}

TEST_F(SMSReceiver, ACounterBecomesARate)
{
    Prepare({{.name = "N", .senderId = "4917", .differenceMode = SMSDifferenceMode::PerHour},
             {.name = "V", .senderId = "222"}});
    Arrive("100");
    EXPECT_EQ(Poll(), "-");
    engine.clock.Advance(1800);
    Arrive("105");
    EXPECT_EQ(Poll(), "N:10 V:(4)");
    // The same once more takes nothing away.
    Arrive("105");
    EXPECT_EQ(Poll(), "-");
    Arrive("7", "222");
    EXPECT_EQ(Poll(), "N:10 V:7");
}

TEST_F(SMSReceiver, NothingButANumberIsAValue)
{
    Prepare({{.name = "N"}});
    for (const char* text : {"Information 5", "nan", "1e99", "pump off"})
        Arrive(text);
    QByteArray bytes = encoder.Encode("1", "2", GetLocalTimeSeconds());
    modem.messages.append({bytes.replace("81F10000", "81F10004")});
    EXPECT_FALSE(SMSDeliverPdu::Decode(bytes));
    EXPECT_EQ(Poll(), "-");
    EXPECT_THAT(modem.messages, IsEmpty());
}

TEST_F(SMSReceiver, AMessageThatNoiseHasSpoiltIsListedAgainBeforeItIsDeleted)
{
    Prepare({{.name = "N"}});
    for (const bool hitsTheHeading : {false, true}) {
        Arrive(hitsTheHeading ? "6" : "5");
        peer.Serve([this, hitsTheHeading, isSpoilt = false](const QByteArray& line) mutable {
            QByteArray answer = modem.Answer(line);
            if (!std::exchange(isSpoilt, true))
                answer.remove(answer.indexOf(hitsTheHeading ? "CMGL" : "0791"), 3);
            return answer;
        });
        EXPECT_TRUE(Eventually([&] { return Poll() == (hitsTheHeading ? "N:6" : "N:5"); }));
        EXPECT_THAT(modem.messages, IsEmpty());
    }
}

TEST_F(SMSReceiver, TheHourThatTheClockRepeatsLosesNoMessage)
{
    engine.clock.Set(2024, 10, 27, 4);
    Prepare({{.name = "N", .differenceMode = SMSDifferenceMode::PerHour}, {.name = "V"}});
    ArriveAt("2005", 2, "10"); // 02:50 summer time
    EXPECT_EQ(Poll(), "N:(4) V:10");
    ArriveAt("2002", 1, "13"); // 02:20 winter time
    EXPECT_EQ(Poll(), "N:6 V:13");
    ArriveAt("2001", 1, "14"); // older
    EXPECT_EQ(Poll(), "-");
}

TEST_F(SMSReceiver, ASilentSenderIsReportedOnceAlsoAfterARestart)
{
    const std::vector<SMSDRVChannelInfo> channels{{.name = "A", .senderId = "111"}, {.name = "B", .senderId = "222"}};
    const auto report = [this] {
        Poll();
        return std::exchange(GetDevice(index).messageCode, 0) == 0 ? ""
                                                                   : std::exchange(GetDevice(index).messageText, {});
    };
    QDir().mkpath(GetProgramPath(ProgramPath::DeviceDataFolder));
    Prepare(channels);
    Arrive("1", "111");
    EXPECT_EQ(report(), "");
    EXPECT_TRUE(TheSaveManager().Drain());
    engine.clock.Advance(49 * 3600);
    EXPECT_EQ(report(), "SMS Timeout: 111;");
    EXPECT_EQ(report(), "");
    Prepare(channels);
    EXPECT_EQ(report(), "SMS Timeout: 111;");
    Arrive("1", "111");
    EXPECT_EQ(report(), "");
    engine.clock.Advance(49 * 3600);
    EXPECT_EQ(report(), "SMS Timeout: 111;");
}

TEST_F(SMSReceiver, IsTestedWithItsCard)
{
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_CONTINUE);
    modem.simState = "+CMS ERROR: 310";
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_TEST_DEVICE, index), DEV_STATUS_EXCEPTION);
    EXPECT_EQ(LastDeviceError(), "Initialization failed! Check SIM card, PIN and signal.");
}

TEST_F(SMSReceiver, KeepsItsSettings)
{
    SMSDriver::SettingsOf(GetDevice(index)).channels = {{.name = "T",
                                                         .senderId = "4917",
                                                         .searchText = "T=",
                                                         .count = 2,
                                                         .start = 1,
                                                         .length = 5,
                                                         .x1 = 4,
                                                         .x2 = 20,
                                                         .y1 = 0.5,
                                                         .y2 = 100,
                                                         .decimals = 3,
                                                         .unit = "°C",
                                                         .differenceMode = SMSDifferenceMode::PerDay},
                                                        {}};
    const QByteArray lines = FormatDeviceLocalConfig(index);
    EXPECT_TRUE(lines.contains("2,1,48.000000,0,0,0\r\n2,1,5,4,20,0.5,100,3,2,0,0\nT\n4917\nT=\n\xB0"
                               "C\n\n0,0,8,"))
        << lines.constData();
    DeviceCommandBlock block(DEV_CMD_READ_LOCAL_CONFIG, index);
    block.bytes = lines.mid(lines.indexOf('\n') + 1);
    ProcessDeviceCommand(nullptr, block);
    EXPECT_EQ(FormatDeviceLocalConfig(index), lines);
}
