#include "drivers/mx_mw/mx/ui/mx_address_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_card_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_commands_dialog.h"
#include "drivers/mx_mw/mx/ui/mx_device_dialog.h"

#include "common/files/folders.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/mx_mw/mx/mx_unit.h"
#include "drivers/mx_mw/ui/mx_setup_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_types.h"
#include "support/audit_lines.h"
#include "support/mx_rig.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "toolkit/lists/dialogs/list_view_selection.h"

#include <QListWidget>
#include <QTabWidget>

#include <gmock/gmock.h>

using testing::ElementsAre;
using Device = DialogMXConfig;
using Panel = MXModulePanel;

/// That of the slot's "1:"; "2:" has the next.
constexpr int RateId(int slot)
{
    return Panel::IdSlotRates + 2 * slot;
}

namespace {

class MX100Dialogs : public testing::Test {
protected:
    MX100Dialogs()
    {
        RegisterAllDriverDialogs();
        MXRig::SetUp(index);
    }

    MXDeviceConfig& Settings() const { return MXDriver::SettingsOf(GetDevice(index)); }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    MXRig unit;
    const int index = engine.devices.Add(DeviceType::MX100);
};

TEST_F(MX100Dialogs, AutoDetectFitsTheDeviceToItsUnit)
{
    Settings() = {};
    Settings().firstRate = 9;
    prompts.answers = {REQ_CONFIRMED};
    prompts.choices = {static_cast<int>(MXModuleKind::Vtd)};
    user.OnDialog([](QWidget& dialog) {
        Choose(dialog, Panel::IdSecondRate, "10ms");
        EXPECT_FALSE(Control(dialog, RateId(1) + 1).isVisible());
        Click(dialog, Device::IdAutoDetect);
        EXPECT_EQ(TextOf(dialog, Panel::IdModules[1]), "Universal module\n4 channels\n10ms");
        Click(dialog, RateId(1) + 1);
        EXPECT_EQ(TextOf(dialog, RateId(1) + 1), "2: 10ms");
        EXPECT_EQ(TextOf(dialog, RateId(0)), "1: 100ms");
        Click(dialog, Panel::IdModules[5]);
        EXPECT_EQ(TextOf(dialog, Panel::IdFirstRate), "500ms");
        Click(dialog, Device::IdInformation);
        Click(dialog, Device::IdReconstruct);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.shown.back(), "Firmware:\t00000123\nSerial number:\tMX-77\nDual save:\tAvailable");
    EXPECT_THAT(unit->initSteps, ElementsAre(2, 1));
    EXPECT_EQ(GetDevice(index).channels, 24);
    EXPECT_EQ(Settings().firstRate, 7);
    EXPECT_EQ(Settings().secondRate, 11);
    EXPECT_TRUE(Settings().modules[1].usesSecondRate);
    EXPECT_THAT(Settings().digitalOutputs, ElementsAre(21, 22));
}

TEST_F(MX100Dialogs, TheCardIsFormattedOnlyAfterAQuestionAndNotDuringAMeasurement)
{
    unit->card = 1;
    prompts.answers = {REQ_CANCEL, REQ_CONFIRMED, REQ_CONFIRMED};
    user.OnDialog([this](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, DialogMXCard::IdStatus), "Card cannot be used (maybe unformatted).");
        EXPECT_FALSE(Control(dialog, DialogMXCard::IdOnce).isEnabled());
        Click(dialog, DialogMXCard::IdFormat);
        GetDevice(index).inUse = true; // as when a script starts a project
        Click(dialog, DialogMXCard::IdFormat);
        GetDevice(index).inUse = false;
        EXPECT_EQ(unit->formats, 0);
        Click(dialog, DialogMXCard::IdFormat);
        EXPECT_EQ(TextOf(dialog, DialogMXCard::IdSize), "2.0 MB");
        Click(dialog, DialogMXCard::IdBackup);
        Click(dialog, DialogMXCard::IdOnce);
        Click(dialog, IdOk);
    });
    EditMXCard(index);
    EXPECT_EQ(unit->formats, 1);
    EXPECT_EQ(Settings().card, (MXDeviceConfig::Card{.backup = true, .writeMode = 0, .timeout = 60}));

    unit->isReachable = false;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, DialogMXCard::IdStatus), "---");
        EXPECT_FALSE(Control(dialog, DialogMXCard::IdFormat).isEnabled());
        Click(dialog, IdCancel);
    });
    EditMXCard(index);

    Settings().card = {};
    ASSERT_TRUE(LoadDeviceConfiguration());
    EXPECT_TRUE(Settings().card.backup) << "it would be lost with the dialog that has opened this one";
}

TEST_F(MX100Dialogs, AUnitFoundInTheNetworkGetsAnotherAddress)
{
    ASSERT_TRUE(LoadMXLibraries());
    EXPECT_FALSE(ProgramMXAddress());
    EXPECT_EQ(prompts.shown.back(), "No MX instrument found in network!");

    const ZelkMxFoundUnit first{"MX-1", 0x0A000001, 0xFFFFFF00, 0};
    unit->network = {first, first, {"MX-2", 0x0A000002, 0xFFFFFF00, 0}};
    unit->refusesConfig = true;
    user.OnDialog([](QWidget& dialog) {
        auto& list = Control<QListWidget>(dialog, XLVSelectionDialog::IdList);
        ASSERT_EQ(list.count(), 2);
        EXPECT_EQ(list.item(0)->text(), "MX-1\n10.0.0.1");
        list.setCurrentRow(1);
        Click(dialog, IdOk);
    });
    user.OnDialog([this](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, DialogMXIPSetting::IdSerialNumber), "MX-2");
        Type(dialog, DialogMXIPSetting::IdAddress, "10.0.0.9");
        Click(dialog, DialogMXIPSetting::IdSetAddress);
        EXPECT_EQ(prompts.shown.back(), "Operation failed!");
        EXPECT_FALSE(Control(dialog, IdOk).isVisible());
        unit->refusesConfig = false;
        Click(dialog, DialogMXIPSetting::IdSetAddress);
        Click(dialog, IdOk);
    });
    EXPECT_EQ(ProgramMXAddress(), "10.0.0.9");
    EXPECT_EQ(unit->network[2].address, 0x0A000009u);
    EXPECT_EQ(unit->network[2].port, 34316u);
    EXPECT_EQ(unit->network[0].address, first.address);
}

TEST_F(MX100Dialogs, AnEditedSetupReachesTheUnit)
{
    SetTempDirectory(TestFolder());
    const QString path = TestPath("unit.mx1");
    prompts.files = {{path}, {path}, {path}};
    std::strcpy(unit->config.channels[1].comment, "as it was");
    unit->config.channels[0].alarms[0] = {1, 15000, 14000};
    ASSERT_TRUE(ReceiveSetup(index));
    prompts.rowChoices = {{2, 3}};
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(dialog.windowTitle(), "MX100: unit");
        auto& tabs = Control<QTabWidget>(dialog, DialogMXSetup::IdTabs);
        EXPECT_EQ(tabs.count(), 3);
        TypeIntoCell(Control<MXListCtrl>(dialog, DialogMXSetup::IdInputPage), 0, MXColumn::SpanMax, "1");
        tabs.setCurrentIndex(1);
        auto& alarms = Control<MXListCtrl>(dialog, DialogMXSetup::IdAlarmPage);
        ClickCellAt(alarms, 0, MXColumn::FirstLevel + MXColumn::Relays, true);
        EXPECT_EQ(alarms.GetCellText(0, MXColumn::FirstLevel + MXColumn::Relays), "23,24");
        Click(dialog, DialogMXSetup::IdSave);
    });
    EditSetup(index, {});
    const ZelkMxConfig before = unit->config;
    SendSetup(index);
    EXPECT_EQ(unit->config.channels[0].spanHigh, 10000);
    EXPECT_EQ(unit->config.channels[0].alarms[0].off, 14000);
    EXPECT_EQ(unit->config.channels[22].relayOf[0][0], 1);
    EXPECT_EQ(std::memcmp(&unit->config.channels[1], &before.channels[1], 13 * sizeof(ZelkMxChannel)), 0);
}

TEST_F(MX100Dialogs, CommandsAreLoggedWhenTheUnitTakesThem)
{
    TheAuditTrail().SetActive(true);
    prompts.inputs = {"XY1"};
    user.OnDialog([this](QWidget& dialog) {
        EXPECT_FALSE(Control(dialog, DialogMXCommands::IdMemoryStart).isEnabled());
        Click(dialog, DialogMXCommands::IdConfirm);
        Click(dialog, DialogMXCommands::IdSendText);
        unit->reply = "E1 5\r\n";
        Click(dialog, DialogMXCommands::IdReset);
        Click(dialog, IdOk);
    });
    ShowDeviceCommands(index);
    EXPECT_THAT(unit->lines, ElementsAre("AK0\r\n", "XY1\r\n", "AR0\r\n"));
    EXPECT_THAT(prompts.shown,
                ElementsAre("Command sent!!!", "Command sent!!!", "The command string couldn´t be sent!!!"));
    EXPECT_EQ(AuditLines(AuditAction::CommandSent).size(), 2);
}

} // namespace
