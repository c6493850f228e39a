#include "drivers/mx_mw/ui/mw_dialogs.h"

#include "common/files/folders.h"
#include "common/system/program_folders.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/mx_mw/mw/mw_driver.h"
#include "drivers/mx_mw/ui/mx_setup_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/table/device_types.h"
#include "engine/ftp/ftp_connection.h"
#include "support/audit_lines.h"
#include "support/ftp_server.h"
#include "support/mw100_unit.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/printouts.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "workbench/dialogs/devices/ftp_file_dialog.h"

#include <QHeaderView>
#include <QTabWidget>
#include <QTreeWidget>

#include <gmock/gmock.h>

using testing::ElementsAre;
using Device = DialogMWDevice;
using Editor = DialogMXSetup;
using Column = MXColumn;

namespace {

class MW100Dialogs : public testing::Test {
protected:
    MW100Dialogs()
    {
        RegisterAllDriverDialogs();
        SetTempDirectory(TestFolder());
    }

    MWDeviceConfig& Settings() const { return MWDriver::SettingsOf(GetDevice(index)); }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    MW100Unit unit;
    const int index = WireToTcp(engine.devices.Add(DeviceType::MW100), unit.peer);
};

TEST_F(MW100Dialogs, AutoDetectFitsTheDeviceToItsUnit)
{
    TheAuditTrail().SetActive(true);
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([this](QWidget& dialog) {
        Type(dialog, Device::IdLogin, "admin");
        Click(dialog, Device::IdAutoDetect);
        EXPECT_EQ(Control<XButton>(dialog, MXModulePanel::IdModules[1]).text(), "Universal module\n4 channels\n10ms");
        EXPECT_TRUE(Control<QCheckBox>(dialog, Device::IdMath).isChecked());
        Choose(dialog, MXModulePanel::IdFirstRate, "2s");
        Choose(dialog, MXModulePanel::IdSecondRate, "10ms");
        Click(dialog, MXModulePanel::IdSlotRates + 3);
        EXPECT_FALSE(FindControl<QRadioButton>(dialog, MXModulePanel::IdSlotRates + 5)->isVisible());
        user.OnDialog([](QWidget& card) {
            EXPECT_EQ(Control<XStatic>(card, DialogMWCard::IdFree).text(), "97.7 MB");
            Click(card, DialogMWCard::IdBackup);
            Click(card, IdOk);
        });
        Click(dialog, Device::IdMemoryCard);
        Click(dialog, Device::IdReconstruct);
        Click(dialog, Device::IdInfo);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_THAT(prompts.shown,
                ElementsAre(testing::_, "Reconstruction successful. Press <AutoDetect> to update settings.",
                            "Firmware:\t3.01\nSerial number:\tS5E701234"));
    EXPECT_EQ(GetDevice(index).channels, MW100Unit::Inputs + MW100Unit::MathChannels);
    EXPECT_EQ(Settings().firstRate, 5);
    EXPECT_EQ(Settings().secondRate, 11);
    EXPECT_TRUE(Settings().modules[1].usesSecondRate);
    EXPECT_FALSE(Settings().cardBackup);
    EXPECT_EQ(AuditLines(AuditAction::DeviceBackupModeChanged).size(), 1);
}

TEST_F(MW100Dialogs, AMeasurementThatHasStartedMeanwhileIsNotDisturbed)
{
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([this](QWidget& dialog) {
        user.OnDialog([this](QWidget& card) {
            GetDevice(index).inUse = true;
            Click(card, DialogMWCard::IdFormat);
            Click(card, IdCancel);
        });
        Click(dialog, Device::IdMemoryCard);
        Click(dialog, Device::IdReconstruct);
        GetDevice(index).inUse = false;
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    const QString started = "A measurement has started with this device.";
    EXPECT_THAT(prompts.shown, ElementsAre("This will delete all data on memory card!!!", started, started));
}

TEST_F(MW100Dialogs, ASlowModuleLimitsTheFirstRate)
{
    Settings().firstRate = 9;
    prompts.choices = {8};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, MXModulePanel::IdModules[5]);
        EXPECT_EQ(Control<XComboBox>(dialog, MXModulePanel::IdFirstRate).count(), 8);
        EXPECT_EQ(Control<XComboBox>(dialog, MXModulePanel::IdFirstRate).currentText(), "500ms");
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(Settings().firstRate, 9);
}

TEST_F(MW100Dialogs, TheSetupIsEditedAndPrinted)
{
    const PdfPrinters printers;
    unit.setup = {"SR001,VOLT,2V,-20000,20000,OFF",
                  "SR002,TC,K,-2000,13700,SCALE,0,1000,1,bar",
                  "SR003,SKIP",
                  "XD021,ALARM,ENERG,OFF,",
                  "XD022,ALARM,ENERG,OFF,",
                  "AO031,SKIP",
                  "SA002,1,H,500,21",
                  "ST001,Boiler",
                  "SOA001,ON,01+02,0,1000,1,V",
                  "SKK01,1.5"};
    const QString path = TestPath("unit.MW1");
    prompts.files = {{path}, {path}};
    ASSERT_TRUE(ReceiveSetup(index));
    prompts.rowChoices = {{0, 1}};
    user.OnDialog([this](QWidget& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "MW100: unit");
        auto& tabs = Control<QTabWidget>(dialog, Editor::IdTabs);
        EXPECT_EQ(tabs.count(), 5);
        auto& input = Control<MXListCtrl>(dialog, Editor::IdInputPage);
        TypeIntoCell(input, 0, Column::SpanMax, "1");
        tabs.setCurrentIndex(1);
        auto& alarms = Control<MXListCtrl>(dialog, Editor::IdAlarmPage);
        ClickCellAt(alarms, 1, Column::FirstLevel + Column::Relays, true);
        EXPECT_EQ(alarms.GetCellText(1, Column::FirstLevel + Column::Relays), "21");
        user.OnDialog([](QWidget& printer) { dynamic_cast<QDialog&>(printer).accept(); });
        Click(dialog, Editor::IdPrint);
        Click(dialog, Editor::IdSave);
    });
    EditSetup(index, {});
    EXPECT_EQ(prompts.shown.back(), "Only one relay can be selected!");
    EXPECT_TRUE(ReadTestFile(path).contains("SR001,VOLT,2V,-20000,10000,OFF\r\n"));
    ASSERT_EQ(printers.documents.size(), 1u);
    const QString printed = PdfPages(printers.documents[0].file).join(' ');
    for (const char* text : {"Input/range (unit)", "Alarm settings", "Boiler", "01+02", "Constants"})
        EXPECT_TRUE(printed.contains(text)) << text;
}

TEST_F(MW100Dialogs, DataFilesComeFromTheUnitsCard)
{
    const FtpServer server("admin", "geheim");
    const platform::MovedPort port(FTPConnection::DefaultPort, server.Port());
    for (const char* name : {"first.mxd", "second.mxd", "report.txt"})
        WriteTestFile(FtpServer::Root() + '/' + name, QByteArray(3000, 'x') + name);
    QDir().mkpath(TestPath("imports"));
    SetProgramFolders({.imports = TestPath("imports")});
    const auto registration = RegisterFTPFileDialog();
    Settings().user = "admin";
    Settings().password = "geheim";
    user.OnDialog([](QWidget& dialog) {
        auto& tree = Control<QTreeWidget>(dialog, XTreeSelect::IdTree);
        tree.expandAll();
        EXPECT_EQ(tree.findItems("KB)", Qt::MatchEndsWith | Qt::MatchRecursive).size(), 2);
        QTreeWidgetItem* const second = tree.findItems("second", Qt::MatchStartsWith | Qt::MatchRecursive).value(0);
        QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.visualItemRect(second).center());
        Click(dialog, XTreeSelect::IdSecondButton);
    });
    SendDeviceCommand(DEV_CMD_DOWNLOAD, index);
    EXPECT_TRUE(ReadTestFile(TestPath("imports/second.mxd")).endsWith("second.mxd"));
    EXPECT_FALSE(QFile::exists(TestPath("imports/first.mxd")));
}

TEST_F(MW100Dialogs, TheCommandsDialogReachesTheUnit)
{
    unit.TakeCommands();
    user.OnDialog([](QWidget& dialog) {
        for (const int id : {3854, 3849, 3853, IdOk})
            Click(dialog, id);
    });
    ShowDeviceCommands(index);
    EXPECT_THAT(unit.TakeCommands(), ElementsAre("DS0", "AK0", "PS 0"));
    EXPECT_TRUE(unit.recording);
}

} // namespace
