#include "drivers/hp34970/hp34970_driver.h"
#include "drivers/hp34970/ui/hp34970_device_dialog.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke2700/ui/ke2700_channels_dialog.h"
#include "drivers/ke2700/ui/ke2700_device_dialog.h"
#include "drivers/ke2700/ui/ke2700_standalone_dialog.h"

#include "common/files/folders.h"
#include "common/system/manual.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/wired_devices.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/instrument_threads.h"
#include "support/scan_texts.h"
#include "support/scpi_instrument.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/dialog_picture.h"
#include "support/ui/list_driver.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"

#include <QHeaderView>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using Column = CardChannelList::Column;

namespace {

void ClickHeading(CardChannelList& list, Column column)
{
    const QPoint heading(list.columnViewportPosition(list.PositionOf(column)) + 10, 5);
    QTest::mouseClick(list.horizontalHeader()->viewport(), Qt::LeftButton, {}, heading);
}

void Mark(CardChannelList& list, const std::vector<int>& rows)
{
    for (const int row : rows)
        ClickCellAt(list, row, CardChannelList::MarkColumn);
}

class CardDialogs : public testing::Test {
protected:
    CardDialogs()
    {
        RegisterAllDriverDialogs();
        SetTempDirectory(TestFolder());
    }

    int Add(DeviceType type, ScpiInstrument& wired)
    {
        wired.Serve(peer);
        return WireToTcp(engine.devices.Add(type, 1), peer);
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    SwitchUnit unit;
    ScannerMultimeter instrument;
    TcpPeer peer;
    const platform::MovedPort movedSwitchUnit{5025, peer.Port()};
    const platform::MovedPort movedMultimeter{1394, peer.Port()};
};

} // namespace

TEST_F(CardDialogs, CardsOfASwitchUnitAreDetectedAndTheirChannelsSetUp)
{
    unit.cards = {{1, "34901A"}, {3, "34907A"}};
    const int index = Add(DeviceType::Model34970A, unit);
    prompts.answers = {REQ_CONFIRMED};
    prompts.choices = {4, 1}; // Ohm-4 and its first range
    prompts.inputs = {"1,1"};
    user.OnDialog([](QWidget& dialog) {
            Grab(dialog, "switch_unit_new");
            EXPECT_EQ(LoadResourceText(CurrentHelpTopic()), "Integra_series");
            Click(dialog, CardDeviceDialog::IdAutoDetect);
            EXPECT_FALSE(Control(dialog, CardDeviceDialog::IdOfChannelButton(2)).isEnabled());
            Click(dialog, CardDeviceDialog::IdOfChannelButton(0));
            Grab(dialog, "switch_unit");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            auto& list = Control<CardChannelList>(dialog, CardChannelsDialog::IdList);
            Mark(list, {1, 12});
            ClickHeading(list, Column::Function);
            EXPECT_EQ(list.GetCellText(1, list.PositionOf(Column::Function)), "Ohm-4");
            EXPECT_EQ(list.GetCellText(11, list.PositionOf(Column::Function)), "SKIP");
            EXPECT_EQ(list.GetCellText(12, list.PositionOf(Column::Function)), "DC-Volt") << "in the second half";
            Mark(list, {12});
            ClickHeading(list, Column::Range);
            EXPECT_EQ(list.GetCellText(1, list.PositionOf(Column::Range)), "100 Ohm");
            Click(dialog, DialogHPSetup::IdAdditionalCommands);
            Grab(dialog, "switch_unit_channels");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogSettingTable::IdAdd);
            auto& list = Control<XListCtrl>(dialog, DialogSettingTable::IdList);
            TypeIntoCell(list, 0, 1, "DISP:TEXT 'ZELK'");
            Click(dialog, IdOk);
        });
    ASSERT_TRUE(EditDeviceSettings(index)) << prompts.shown.join('\n').toStdString();
    const HPDeviceSettings& settings = HP34970Driver::SettingsOf(GetDevice(index));
    EXPECT_EQ(GetDevice(index).channels, 25);
    EXPECT_EQ(settings.Family().MakeScanRuns(settings.cards), "101:111,113:122");
    EXPECT_THAT(settings.additionalCommands, ElementsAre("DISP:TEXT 'ZELK'"));
    EXPECT_THAT(prompts.shown,
                testing::Contains("Only the first half of channels can be used for 4 wire measurements!"));

    // One that does not answer for a card leaves that as it is, and another model changes nothing.
    unit.unanswered = {"SYST:CTYP? 100"};
    GetDevice(index).timeout = 0.3;
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CardDeviceDialog::IdAutoDetect);
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.shown.last(), "Configurations (ZELK/34970A) are equal.");
    unit.identification = "HEWLETT-PACKARD,34980A,0,1";
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CardDeviceDialog::IdAutoDetect);
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(prompts.shown.last(), "The connected device is not a 34970A - 1");
}

TEST_F(CardDialogs, AMultimeterTakesOverModelCardsAndOptions)
{
    instrument.identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2750,1,A";
    instrument.cards = "7702,7706,7707,NONE,NONE";
    const int index = Add(DeviceType::KE2701, instrument);
    const QString path = TestPath("Mine.750");
    prompts.answers = {REQ_CONFIRMED};
    WriteTestFile(TestPath("notes.txt"), "1,2,3\n");
    prompts.files = {{path}, {TestPath("notes.txt")}, {path}};
    using Dialog = DialogKE2700;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, CardDeviceDialog::IdOfSlot(4)).isVisible());
            Click(dialog, CardDeviceDialog::IdAutoDetect);
            EXPECT_TRUE(Control(dialog, CardDeviceDialog::IdOfSlot(4)).isVisible());
            Click(dialog, Dialog::IdManualDelay);
            Type(dialog, Dialog::IdDelay, "0.5");
            Choose(dialog, Dialog::IdFilterFunction, "T");
            Type(dialog, Dialog::IdWindow, "2,5");
            Choose(dialog, Dialog::IdFilterFunction, "DCV");
            EXPECT_EQ(TextOf(dialog, Dialog::IdWindow), "0.1");
            Click(dialog, CardDeviceDialog::IdOfChannelButton(1));
            Click(dialog, CardDeviceDialog::IdOfChannelButton(2));
            Click(dialog, Dialog::IdStandalone);
            Grab(dialog, "multimeter");
            Click(dialog, CardDeviceDialog::IdSaveSetup);
            Choose(dialog, CardDeviceDialog::IdOfSlot(1), "-----");
            Click(dialog, CardDeviceDialog::IdLoadSetup);
            EXPECT_EQ(TextOf(dialog, CardDeviceDialog::IdOfSlot(0)), "7702");
            Click(dialog, CardDeviceDialog::IdLoadSetup);
            EXPECT_EQ(TextOf(dialog, CardDeviceDialog::IdOfSlot(1)), "7706");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogKE2700Setup::IdTotalizer);
            Grab(dialog, "multimeter_channels");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, DialogKE2700Totalizer::IdFallingEdge).isEnabled());
            Click(dialog, DialogKE2700Totalizer::IdEnabled);
            Click(dialog, DialogKE2700Totalizer::IdFallingEdge);
            Click(dialog, DialogKE2700Totalizer::Id16Bit);
            Grab(dialog, "totalizer");
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Choose(dialog, DialogKE2700Setup::IdDigitalPorts, "8 inputs / 24 outputs");
            Grab(dialog, "multimeter_digital");
            Click(dialog, IdOk);
        });
    ASSERT_TRUE(EditDeviceSettings(index)) << prompts.shown.join('\n').toStdString();
    const KE2700SetupInfo& settings = KE2700Driver::SettingsOf(GetDevice(index));
    EXPECT_EQ(GetDevice(index).type, DeviceType::KE2750);
    EXPECT_EQ(GetDevice(index).channels, 42 + 20 + 1 + 10 + 8);
    EXPECT_EQ(settings.cards[1].counter, (CardCounter{1, 0, 1, 2}));
    EXPECT_EQ(settings.triggerDelay, 0.5F);
    EXPECT_EQ(settings.averagingWindows.back(), 2.5F);
    EXPECT_TRUE(prompts.shown.join('\n').contains("Receive and use KE2750 settings?"));
    EXPECT_TRUE(prompts.shown.join('\n').contains("Press OK button in device dialog"));
    EXPECT_EQ(prompts.shown.filter("This file is not a").size(), 1);

    // The file can be looked at without the device.
    prompts.choices = {1};
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(Control<CardChannelList>(dialog, CardChannelsDialog::IdList).GetCellText(0, 1), "201");
        Click(dialog, IdCancel);
    });
    EditSetup(index, path);

    // A smaller one has no more than two slots.
    instrument.identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2700,1,A";
    instrument.cards = "7702,7706";
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CardDeviceDialog::IdAutoDetect);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(GetDevice(index).channels, 42 + 20 + 1);

    // Another model with the same cards.
    instrument.identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2701,1,A";
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, CardDeviceDialog::IdAutoDetect);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(KE2700Driver::SettingsOf(GetDevice(index)).type, DeviceType::KE2701);
}

TEST_F(CardDialogs, DryCircuitsAreChosenForAWholeCard)
{
    const CardFamily& family = KE2700Family(DeviceType::KE2750);
    Card card = family.MakeCard(0, 1);
    for (const int row : {0, 1, 2})
        ASSERT_TRUE(ChooseFunction(family, card, row, 4));
    for (const int row : {0, 1, 2})
        card.channels[row].range = 2;
    card.channels[0].dryCircuit = true;
    prompts.choices = {0};
    user.OnDialog([](QWidget& dialog) {
            auto& list = Control<CardChannelList>(dialog, CardChannelsDialog::IdList);
            Mark(list, {1, 2});
            ClickHeading(list, Column::DryCircuit);
            Mark(list, {1});
            ClickHeading(list, Column::Range);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, XCheckDialog::IdCheck);
            Click(dialog, IdOk);
        });
    DialogKE2700Setup dialog(family, card, false);
    ASSERT_EQ(dialog.DoModal(), IdOk);
    const auto isDry = [&](int row) { return dialog.Result().channels[row].dryCircuit; };
    EXPECT_FALSE(isDry(0)) << "not marked";
    EXPECT_TRUE(isDry(1));
    EXPECT_FALSE(isDry(2)) << "the automatic range has none";
}

TEST_F(CardDialogs, AMultimeterScansOnItsOwn)
{
    const int index = Add(DeviceType::KE2700, instrument);
    prompts.answers = {REQ_CANCEL, REQ_CONFIRMED};
    instrument.buffer = {"a"};
    user.OnDialog([&](QWidget& dialog) {
        Grab(dialog, "standalone");
        Type(dialog, DialogKE2700Standalone::IdInterval, "60");
        Click(dialog, DialogKE2700Standalone::IdStart);
        Click(dialog, DialogKE2700Standalone::IdStatus);
        Type(dialog, DialogKE2700Standalone::IdScans, "2501");
        Click(dialog, DialogKE2700Standalone::IdStart);
        EXPECT_THAT(prompts.shown, testing::Contains("The instrument has no room for so many scans."));
        EXPECT_EQ(instrument.CountOf("TRIG:SOUR TIMER"), 1);
        Click(dialog, DialogKE2700Standalone::IdClear);
        EXPECT_EQ(instrument.CountOf("TRACE:CLEAR"), 0);
        Click(dialog, DialogKE2700Standalone::IdClear);
        Click(dialog, DialogKE2700Standalone::IdStop);
        LetInstrumentsAnswer();
        const int resets = instrument.CountOf("*RST");
        GetDevice(index).inUse = true;
        Click(dialog, DialogKE2700Standalone::IdStart);
        LetInstrumentsAnswer();
        EXPECT_EQ(instrument.CountOf("*RST"), resets) << "a measurement has started";
        GetDevice(index).inUse = false;
        Click(dialog, IdOk);
    });
    DialogKE2700Standalone(index).DoModal();
    for (const char* command :
         {"TRACE:POINTS 220", "SAMP:COUN 22", "TRIG:COUN 10", "TRIG:TIMER 60", "INIT", "ROUT:SCAN (@101:122)"})
        EXPECT_GE(instrument.CountOf(command), 1) << command;
    EXPECT_THAT(prompts.shown, testing::Contains("No data acquisition running (idle status)"));
    EXPECT_THAT(instrument.buffer, IsEmpty());
    EXPECT_THAT(instrument.TakeRefused(), testing::ElementsAre("TRACE:POINTS 55022"));
}

TEST_F(CardDialogs, ChannelsCanBeChangedWhileTheyAreMeasured)
{
    const int index = Add(DeviceType::KE2701, instrument);
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
    ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
    GetDevice(index).inUse = true;
    prompts.choices = {0}; // SKIP
    prompts.answers = {REQ_CONFIRMED};
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, CardDeviceDialog::IdOfSlot(0)).isEnabled());
            Click(dialog, CardDeviceDialog::IdOfChannelButton(0));
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            auto& list = Control<CardChannelList>(dialog, CardChannelsDialog::IdList);
            Mark(list, {0});
            ClickHeading(list, Column::Function);
            Click(dialog, IdOk);
        });
    EXPECT_TRUE(EditDeviceSettings(index)) << prompts.shown.join('\n').toStdString();
    ASSERT_EQ(PollDevice(index), DEV_STATUS_DONE);
    EXPECT_TRUE(ScanText(GetDevice(index)).startsWith("101SKIP:(4) 102V:102"))
        << ScanText(GetDevice(index)).toStdString();
    GetDevice(index).inUse = false;
    SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index);
}

TEST_F(CardDialogs, ChannelsThatAServiceMeasuresAreOnlyShown)
{
    const int index = Add(DeviceType::KE2701, instrument);
    GetDevice(index).inUseSecondary = true;
    user.OnDialog([](QWidget& dialog) {
            Click(dialog, CardDeviceDialog::IdOfChannelButton(0));
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, IdOk).isVisible());
            Click(dialog, IdCancel);
        });
    EXPECT_TRUE(EditDeviceSettings(index));
}
