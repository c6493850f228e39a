#include "engine/devices/config/device_config_file.h"

#include "engine/devices/ports/xcom.h"
#include "engine/devices/table/device_types.h"
#include "engine/devices/table/driver_settings.h"
#include "support/file_size_limit.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_devices.h"
#include "support/test_folder.h"

#include <QDir>
#include <QFile>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int TrailerSize = 14;

class DeviceConfigFile : public testing::Test {
protected:
    /// A file of the old kind, which has no trailer.
    bool LoadBlocks(const QByteArray& blocks, CfgLoadFlags flags = {})
    {
        WriteTestFile(path, "ZELK INFO:\r\nInterface Specification:\r\nDEVICE SPECIFICATION:\r\n" + blocks);
        return LoadCfgFile(path, flags);
    }
    static QByteArray Block(const QByteArray& type, const QByteArray& items = {})
    {
        return "DEVICE:\r\n" + type + "\r\n" + items + "#DEVICEEND\r\n";
    }
    QByteArray Saved() const
    {
        EXPECT_TRUE(SaveCfgFile(path));
        return ReadTestFile(path);
    }

    TestClock clock;
    ScriptedPrompts user;
    std::optional<TestDevices> devices{std::in_place};
    const QString path = TestPath("program.cfg");
    const QString backup = TestPath("program.bak");
};

void GiveEverySettingAValue(DeviceInterfaceData& device)
{
    device.address = 502;
    device.netAddress = "plc.example";
    device.interfaceType = InterfaceType::ETHERNET;
    device.gpibBoard = 3;
    device.protocol = LinkProtocol::Rs485Converter;
    device.secAddress = 17;
    device.comment = "Kühlraum";
    device.timeout = 2.5;
    device.retries = 4;
    device.errorMode = 5;
    device.errorOption4 = 6;
    device.errorOption5 = 7;
    device.lockedSetup = "C:\\Setups\\a.MOD";
    device.serial = "SN1";
    device.trigger = true;
    device.suspend = SuspendMode::Skipped;
    device.sendOptions = "1B02";
    device.sendOptionsValue = 20;
    device.autoRun = {AutoRunMode::Interval, true, 0.25f, false, 1};
    device.usbId = "U1";
    device.unreadLocalConfig = "#1,2\r\n\001KEY:\nvalue\n";
}

QByteArray ExpectedFile(int deviceCount)
{
    QByteArray text = "\001ZELK CFGFILE:\r\n\r\nVersion:\r\n9\r\n\nDIRECTORIES:\r\n\r\n\r\n#BLOCKEND\r\n"
                      "ProjectMultiMode:\r\n0\r\n\r\n\001SETTINGS:\r\n50082,0,0,0,0\r\n\r\n"
                      "Interface Specification:\r\n\r\n";
    for (int port = 1; port <= 100; ++port) {
        text += "COM" + QByteArray::number(port) + ":\r\n";
        text += port == 10 ? "19200,2,7,2,0\r\nHandshake:\r\n1\r\n\r\n" : "9600,0,8,0,0\r\nHandshake:\r\n0\r\n\r\n";
    }
    text += QByteArray(63, '*') + "\r\n\r\nDEVICE SPECIFICATION:\r\n\r\n";
    for (int specifier = 1; specifier <= deviceCount; ++specifier) {
        text += "DEVICE:\r\nOPTILOG\r\n\r\nACTIVE:\r\n1\r\n\r\nSPECIFIER:\r\n" + QByteArray::number(specifier) +
                "\r\n\r\nADDRESS:\r\n502\r\n\r\nNETADDRESS:\r\nplc.example\r\n\r\nPORTTYPE:\r\nETHERNET\r\n\r\n"
                "GPIBBOARD:\r\n3\r\nPROTOCOL:\r\n2\r\n\r\nSECADDRESS:\r\n17\r\n\r\nCHANNELS:\r\n12\r\n\r\n"
                "COMMENT:\r\nK\xFChlraum\r\nERRORHANDLING:\r\n2.500000,4,5,6,7\r\n\r\n"
                "\001LOCKEDSETUP:\r\nC:\\Setups\\a.MOD\n\001SERIAL:\r\nSN1\n\001TRIGGER:\r\n1\n\001SUSPEND:\r\n2\n"
                "\001SENDOPTIONS:\r\n1B02\n20,0\n\001AUTORUN:\r\n2,1,0.25,0,1\n\001USBID:\r\nU1\r\n"
                "#LOCAL:\r\n#1,2\r\n\001KEY:\nvalue\n#DEVICEEND\r\n\r\n" +
                QByteArray(53, '+') + "\r\n\r\n";
    }
    return text;
}

TEST_F(DeviceConfigFile, AFullTableOfDevicesWithoutDriverIsWrittenAndReadBack)
{
    TheDeviceManagerSettings().projectMultiMode = false;
    FindComPort(10)->Configure({19200, Parity::Even, 7, StopBits::Two, Handshake::Hardware});
    for (int index = 0; index < 500; ++index)
        GiveEverySettingAValue(GetDevice(devices->Add(DeviceType::OPTILOG, 12)));
    const QByteArray written = Saved();
    ASSERT_TRUE(written.chopped(TrailerSize) == ExpectedFile(500)) << written.mid(4000, 900).toStdString();
    EXPECT_TRUE(written.last(TrailerSize).startsWith("\xFF\x01\x55\xC8"));
    EXPECT_EQ(QFile::permissions(path) & (QFile::ReadGroup | QFile::ReadOther), 0);

    devices.emplace();
    TheDeviceManagerSettings().projectMultiMode = true;
    FindComPort(10)->Configure({});
    ASSERT_TRUE(LoadCfgFile(path));
    EXPECT_EQ(DeviceCount(), 500);
    EXPECT_EQ(GetDevice(499).name, "OPTILOG - 500");
    EXPECT_TRUE(Saved() == written);
    EXPECT_TRUE(ReadTestFile(backup) == written);
}

TEST_F(DeviceConfigFile, AMissingFileIsCreatedAndGivesTheSimulatedDevice)
{
    ASSERT_TRUE(LoadCfgFileRetry(path));
    ASSERT_EQ(DeviceCount(), 1);
    EXPECT_EQ(GetDevice(0).name, "TESTDRV - 1");
    EXPECT_EQ(GetDevice(0).channels, 10);
    EXPECT_EQ(GetDevice(0).interfaceType, InterfaceType::NOPORT);
    EXPECT_TRUE(QFile::exists(path));
}

TEST_F(DeviceConfigFile, OldAndOddBlocksGetSoundValues)
{
    ASSERT_TRUE(LoadBlocks(Block("NOSUCH") +
                           Block("dx100", "PORTTYPE:\r\nrs422a \r\nPROTOCOL:\r\n3\r\nCHANNELS:\r\n-4\r\n"
                                          "ERRORHANDLING:\r\n0,3\r\n\001SERIAL:\r\n#LOCAL:\r\n\001TRIGGER:\r\n1\r\n") +
                           "DEVICE:\r\nMODBUS\r\n"));
    ASSERT_EQ(DeviceCount(), 1);
    const DeviceInterfaceData& device = GetDevice(0);
    EXPECT_EQ(device.name, "DX100 - 1");
    EXPECT_TRUE(device.active);
    EXPECT_EQ(device.interfaceType, InterfaceType::RS422A);
    EXPECT_EQ(device.protocol, LinkProtocol::Direct);
    EXPECT_EQ(device.secAddress, 1);
    EXPECT_EQ(device.channels, 0);
    EXPECT_EQ(device.timeout, 0.5);
    EXPECT_EQ(device.retries, 3);
    EXPECT_EQ(device.serial, "");
    EXPECT_FALSE(device.unreadLocalConfig);
}

TEST_F(DeviceConfigFile, ACommentThatLooksLikeAKeyIsOnlyAComment)
{
    const QStringList comments = {"#DEVICEEND", "#LOCAL:", "ERRORHANDLING:", "COMMENT:"};
    for (const QString& comment : comments) {
        DeviceInterfaceData& device = GetDevice(devices->AddSimulated());
        device.comment = comment;
        device.retries = 7;
    }
    const QByteArray written = Saved();
    devices.emplace();
    ASSERT_TRUE(LoadCfgFile(path));
    EXPECT_TRUE(Saved() == written);
}

TEST_F(DeviceConfigFile, ThreeFamiliesHaveTheirSectionsReadWithoutADriver)
{
    const QByteArray pdaq = "#LOCAL:\r\n7,8,2000000000,9,4,0,0,0\r\nDaq A\r\n1,2,3,4,5,6,0,0,0\r\n";
    ASSERT_TRUE(LoadBlocks(Block("ORM", "#LOCAL:\r\n16\r\n") +
                           Block("A5000", "#LOCAL:\r\n3,2\r\n11,0,0\r\n12,0,0\r\n") + Block("PDAQ", pdaq)));
    const auto& settings = dynamic_cast<PDaqSettings&>(*GetDevice(2).driverSettings);
    EXPECT_EQ(settings.name, "Daq A");
    ASSERT_EQ(settings.channels.size(), 1u);
    EXPECT_THAT(settings.channels[0].values, ElementsAre(1, 2, 3, 5, 4, 6));

    EXPECT_EQ(std::exchange(GetDevice(0).digitalInputsSwitch, 1), 16);
    const QByteArray written = Saved();
    EXPECT_TRUE(written.contains("#LOCAL:\r\n1\r\n#DEVICEEND"));
    EXPECT_TRUE(
        written.contains("#LOCAL:\r\n3,8\r\n11,0,0\r\n12,0,0\r\n" + QByteArray("0,0,0\r\n").repeated(6) + "#DEV"));
    EXPECT_TRUE(written.contains(pdaq + "#DEVICEEND"));
}

TEST_F(DeviceConfigFile, ACutFileIsReportedOnceAndChangesNothing)
{
    devices->Add(DeviceType::MODBUS);
    const QByteArray whole = Saved();
    for (qsizetype size = 0; size < whole.size(); size += size < whole.size() - 20 ? 97 : 1) {
        WriteTestFile(path, whole.first(size));
        ASSERT_FALSE(LoadCfgFile(path, {CfgLoadFlag::Quiet, CfgLoadFlag::KeepDevicesInUse})) << size;
    }
    EXPECT_FALSE(LoadCfgFileRetry(path));
    EXPECT_THAT(user.shown, ElementsAre("Configuration file corrupt: " + path));
    EXPECT_EQ(GetDevice(0).name, "MODBUS - 1");
}

TEST_F(DeviceConfigFile, ItsBackupTakesThePlaceOfADamagedOneWhichIsKept)
{
    devices->Add(DeviceType::MODBUS);
    const QByteArray whole = Saved();
    EXPECT_FALSE(RestoreCfgFile(path));
    WriteTestFile(backup, whole.chopped(1));
    WriteTestFile(path, whole.first(500));
    EXPECT_FALSE(RestoreCfgFile(path));
    EXPECT_THAT(user.shown, IsEmpty());

    WriteTestFile(backup, whole);
    ASSERT_TRUE(RestoreCfgFile(path));
    EXPECT_EQ(ReadTestFile(path), whole);
    const QStringList kept = QDir(TestFolder()).entryList({"program.damaged*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(ReadTestFile(TestPath(kept.front())), whole.first(500));
    ASSERT_EQ(user.shown.size(), 1);
    EXPECT_TRUE(user.shown[0].endsWith(kept.front()));

    WriteTestFile(path, QByteArray(whole).replace(500, 100, QByteArray(100, '\0')));
    EXPECT_TRUE(RestoreCfgFile(path));
    EXPECT_EQ(ReadTestFile(path), whole);
}

TEST_F(DeviceConfigFile, AReloadLeavesTheInterfacesOfDevicesInUse)
{
    ASSERT_TRUE(LoadBlocks(Block("TESTDRV", "CHANNELS:\r\n5\r\n") + Block("OPTILOG", "\001USBID:\r\nold\r\n")));
    GetDevice(0).inUse = true;
    EXPECT_FALSE(LoadBlocks(Block("MODBUS"), CfgLoadFlag::KeepDevicesInUse));
    EXPECT_FALSE(LoadBlocks("", CfgLoadFlag::KeepDevicesInUse));
    EXPECT_TRUE(LoadBlocks("", CfgLoadFlag::HeadOnly));
    ASSERT_EQ(DeviceCount(), 2);
    EXPECT_EQ(GetDevice(1).usbId, "old");

    ASSERT_TRUE(LoadBlocks(Block("TESTDRV", "CHANNELS:\r\n9\r\nCOMMENT:\r\nnew\r\n") + Block("HPSCAN"),
                           CfgLoadFlag::KeepDevicesInUse));
    EXPECT_EQ(GetDevice(0).channels, 5);
    EXPECT_EQ(GetDevice(0).comment, "new");
    EXPECT_EQ(GetDevice(1).type, DeviceType::HPSCAN);
    EXPECT_EQ(GetDevice(1).usbId, "");
}

TEST_F(DeviceConfigFile, AReloadDoesNotMoveADeviceInUse)
{
    const auto meter = [](int number) {
        return Block("TESTDRV", "SPECIFIER:\r\n" + QByteArray::number(number) + "\r\n");
    };
    ASSERT_TRUE(LoadBlocks(meter(1) + meter(2) + meter(3)));
    GetDevice(1).inUse = true;
    EXPECT_FALSE(LoadBlocks(meter(2) + meter(3), CfgLoadFlag::KeepDevicesInUse));
    EXPECT_TRUE(LoadBlocks(meter(3) + meter(2), CfgLoadFlag::KeepDevicesInUse));
    EXPECT_EQ(GetDevice(0).specifier, 3);
}

TEST_F(DeviceConfigFile, AFailedSaveKeepsBothOldFiles)
{
    const QByteArray first = Saved();
    ScriptedDevice& device = devices->AddScripted();
    const QByteArray second = Saved();
    devices->AddSimulated();
    {
        const FileSizeLimit fullDisk(1000);
        EXPECT_FALSE(SaveCfgFile(path));
    }
    device.On(DEV_CMD_WRITE_LOCAL_CONFIG, [](const DriverCall&) -> DriverAnswer { throw std::bad_alloc(); });
    EXPECT_FALSE(SaveCfgFile(path));
    ASSERT_EQ(user.shown.size(), 2);
    EXPECT_TRUE(user.shown[0].startsWith("Cannot write configruation file! Error"));
    EXPECT_TRUE(ReadTestFile(path) == second);
    EXPECT_TRUE(ReadTestFile(backup) == first);
}

} // namespace
