// Setups and configurations on their way to and from a QORN controller, with its FTP server.

#include "common/files/file_content.h"
#include "common/files/files.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/w750/program/plc_program.h"
#include "drivers/w750/qorn/program_upload.h"
#include "drivers/w750/qorn/qorn_commands.h"
#include "drivers/w750/setup/setup_image.h"
#include "drivers/w750/w750_driver.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/audit_lines.h"
#include "support/ftp_server.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/w750_unit.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

const QByteArray Done(2, '\0');
const QByteArray CardError("\xFE\0", 2);

class QornTransfer : public testing::Test {
protected:
    QornTransfer()
    {
        TheAuditTrail().SetActive(true);
        DeviceInterfaceData& device = GetDevice(index);
        device.interfaceType = InterfaceType::ETHERNET;
        device.netAddress = "127.0.0.1";
        device.secAddress = 1;
        device.timeout = 1e5; // The clock leaps while a reply is awaited.
        InitNetworkDevice(index);
        settings.controllerCode = 881;
        settings.qornVersion = 4.4F;
        settings.ftpPort = files.Port();
        unit.StartQorn(W750Unit::PlainCommands, [this](const QByteArray& command) {
            if (command[0] == 4)
                return QByteArray::fromHex("00514f524e2c01010000");
            commands += command;
            return answers.isEmpty() ? Done : answers.takeFirst();
        });
    }

    void PutOnController(const QByteArray& setup)
    {
        ASSERT_TRUE(onController.open(QIODevice::WriteOnly));
        onController.write(setup);
        onController.close();
    }

    QStringList TakeShown() { return std::exchange(prompts.shown, {}); }

    TestEngine engine;
    ScriptedPrompts prompts;
    const FtpServer files{"admin", "pmrx"};
    /// One file name, not a path.
    QFile onController{FtpServer::Root() + "/A:\\QORN\\SETUP.BIN"};
    W750Unit unit;
    const platform::MovedPort moved{502, unit.server->Port()};
    const int index = engine.devices.Add(DeviceType::W750);
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
    QByteArrayList commands;
    QByteArrayList answers;
};

TEST_F(QornTransfer, ASetupIsReceivedOnlyWhole)
{
    const QString received = TestPath("received.w75");
    W750SetupImage setup;
    setup.channels[0].unit = "bar";
    PutOnController(setup.Bytes());
    prompts.files = {{received}, {received}};
    EXPECT_EQ(ReceiveSetup(index), received);
    EXPECT_TRUE(ReadFileToBuffer(received) == setup.Bytes());
    EXPECT_EQ(commands.value(0)[0], 6);

    PutOnController(setup.Bytes().replace(100, 1, "x"));
    TakeShown();
    EXPECT_FALSE(ReceiveSetup(index));
    EXPECT_THAT(TakeShown(), ElementsAre("!! CRC error. The file has been modified !!"));
    settings.loginPassword = "wrong";
    EXPECT_FALSE(ReceiveSetup(index));
    EXPECT_THAT(TakeShown(), ElementsAre("Device not ready. Please check also FTP login/password!"));
    EXPECT_TRUE(ReadFileToBuffer(received) == setup.Bytes());
}

TEST_F(QornTransfer, ASetupIsSentAndLoaded)
{
    const QString path = TestPath("boiler.w75");
    W750SetupImage setup;
    setup.channels[0].unit = "bar";
    ASSERT_TRUE(WriteW750SetupFile(path, setup));
    prompts.files = {{path}, {path}};
    answers = {CardError};
    SendSetup(index);
    EXPECT_THAT(TakeShown(), ElementsAre("Setup has been sent"));
    ASSERT_TRUE(onController.open(QIODevice::ReadOnly));
    EXPECT_TRUE(onController.readAll() == setup.Bytes());
    ASSERT_EQ(commands.size(), 2);
    EXPECT_EQ(commands[0][0], 5);
    EXPECT_EQ(commands[0][10], setup.Bytes()[1]);
    EXPECT_EQ(commands[0][11], setup.Bytes()[0]);
    EXPECT_EQ(AuditLines(AuditAction::SetupSent).size(), 1);

    ASSERT_TRUE(WriteWholeFile(path, setup.Bytes().chopped(1)));
    SendSetup(index);
    EXPECT_THAT(TakeShown(), ElementsAre("!! CRC error. The file has been modified !!"));
    EXPECT_EQ(commands.size(), 2);
    EXPECT_EQ(AuditLines(AuditAction::SetupSent).size(), 1);
}

TEST_F(QornTransfer, AConfigurationIsSentBehindItsPresets)
{
    const QString path = TestPath("pump.qorn");
    const QByteArray text = "#ZELK-QORN\n\n\n#MARKER-PRESETS\n1\n3,2\n#MODULES:\n1\n\n#MODULE-ITEMS:\n1,0,0\n\n"
                            "3,0,2,1,0,0,0\n3,1,0\n3,1,0\n255,0,0\n0\n";
    ASSERT_TRUE(WriteWholeFile(path, text));
    answers = {QByteArray("\xFF\0", 2)};
    EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_ERROR);
    EXPECT_THAT(TakeShown(), ElementsAre("Operation failed!"));
    EXPECT_EQ(AuditLines(AuditAction::DeviceFileUploaded).size(), 0);
    EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_CONTINUE);
    EXPECT_THAT(TakeShown(), ElementsAre("Upload of QORN settings successful!"));
    EXPECT_EQ(AuditLines(AuditAction::DeviceFileUploaded).size(), 1);
    EXPECT_EQ(commands.last().mid(10, 4).toHex(), "00140300");
    EXPECT_THAT(unit.server->Holding(0x3000 + 4, 2), ElementsAre(0, 0x4000));

    // Nothing of a program that the controller cannot run reaches it.
    const qsizetype before = commands.size();
    for (const auto& [from, to] :
         {std::pair{"255,0,0", "2,300,0"}, {"3,0,2,1", "23,0,2,1"}, {"#ZELK", "#OTHER"}, {"\n3,2\n", "\n0,2\n"}}) {
        ASSERT_TRUE(WriteWholeFile(path, QByteArray(text).replace(from, to).replace("\n3,2\n", "\n3,7\n")));
        EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_ERROR);
        EXPECT_EQ(TakeShown().size(), 1) << from;
    }
    EXPECT_EQ(commands.size(), before);
    EXPECT_THAT(unit.server->Holding(0x3000 + 4, 2), ElementsAre(0, 0x4000));
}

TEST_F(QornTransfer, AProgramIsCopiedWithItsPages)
{
    const QString program = TestPath("plc/Prog.app");
    ASSERT_TRUE(QDir().mkpath(TestPath("plc/PlcLogic/visu")));
    ASSERT_TRUE(WriteWholeFile(program, "program"));
    prompts.files = {{program}, {program}, {program}};
    settings.controllerCode = 8202;
    UploadQornPlcProgram(index, settings);
    ASSERT_EQ(prompts.shown.size(), 1);
    EXPECT_TRUE(TakeShown().front().startsWith("File not found: "));

    ASSERT_TRUE(WriteWholeFile(TestPath("plc/Prog.crc"), "crc"));
    ASSERT_TRUE(WriteWholeFile(TestPath("plc/PlcLogic/visu/logo.png"), "logo"));
    UploadQornPlcProgram(index, settings);
    EXPECT_THAT(TakeShown(), ElementsAre("Operation failed!"));
    const QString logic = FtpServer::Root() + "/home/codesys_root/PlcLogic";
    ASSERT_TRUE(QDir().mkpath(logic));
    UploadQornPlcProgram(index, settings);
    EXPECT_THAT(TakeShown(), ElementsAre("Operation finished"));
    EXPECT_EQ(ReadFileToBuffer(logic + "/QORN/QORN.app"), "program");
    EXPECT_EQ(ReadFileToBuffer(logic + "/QORN/QORN.crc"), "crc");
    EXPECT_EQ(ReadFileToBuffer(logic + "/visu/logo.png"), "logo");
}

TEST_F(QornTransfer, AProgramOfTheEditorIsCompiled)
{
    PLCProgram program;
    program.modules[0].items = {{.functionType = 3}, {.kind = PLC_ITEM_DESTINATION, .operand = "DO2"}};
    program.modules[0].connections = {{.sourceItem = 0, .targetItem = 1}};
    const QString path = TestPath("pump.plc");
    ASSERT_TRUE(program.Save(path));
    EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_CONTINUE);
    ASSERT_EQ(commands.size(), 1);
    EXPECT_EQ(commands[0].mid(10, 22).toHex(), "00140300100000030000803f030000803f0105020000");

    program.modules[0].items[1].operand = "M300";
    ASSERT_TRUE(program.Save(path));
    EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_ERROR);
    ASSERT_TRUE(WriteWholeFile(path, ReadFileToBuffer(path).replace("M300", "M30")));
    EXPECT_EQ(TransferQornConfiguration(index, path), DEV_STATUS_ERROR);
    EXPECT_EQ(commands.size(), 1);
}

} // namespace
