#include "drivers/universal/ui/ad_cmd_dialog.h"
#include "drivers/universal/ui/ad_command_rows.h"
#include "drivers/universal/ui/ad_device_dialog.h"
#include "drivers/universal/ui/ad_option_dialogs.h"
#include "drivers/universal/universal_driver.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_devices.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"

#include <QScrollBar>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using Editor = ADCmdDialog;

ADCommandRows::RowIds Row(int row)
{
    return ADCommandRows::IdsOfRow(row);
}

void WriteProgram(QWidget& editor)
{
    Type(editor, Editor::IdTestCommand, "*IDN?");
    Click(editor, Editor::IdOptions);
    Choose(editor, Row(0).type, "Send data");
    Type(editor, Row(0).text, "MEAS?");
    Choose(editor, Row(1).type, "Read field");
    Type(editor, Row(1).name, "T(5)");
    Type(editor, Row(1).unit, "6");
    Click(editor, Row(1).options);
    Choose(editor, Row(2).type, "Evaluate channel value");
    Type(editor, Row(2).name, "Flow");
    Type(editor, Row(2).length, "0");
    Choose(editor, Row(3).type, "Wait");
    auto& scrollBar = Control<QScrollBar>(editor, ADCommandRows::IdScrollBar);
    scrollBar.setValue(2);
    EXPECT_EQ(scrollBar.value(), 0);
    Type(editor, Row(2).length, "4");
    scrollBar.setValue(2);
    EXPECT_EQ(TextOf(editor, Row(0).name), "Flow");
    Click(editor, Editor::IdOutputs);
    Click(editor, Editor::IdTest);
    Click(editor, IdOk);
}

} // namespace

TEST(UniversalEditor, ADeviceIsAddedFromTheCatalogueProgrammedAndTested)
{
    RunningProgram program;
    PtyPeer instrument(1);
    instrument.Serve([](const QByteArray&) { return "Meter\r"; }, "\r");
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    {
        DialogDriver user;
        user.OnDialog(PickModel("ALLDRV"))
            .OnDialog([](QWidget& dialog) {
                GetDevice(DeviceCount()).timeout = 30;
                Click(dialog, ADDeviceDialog::IdChannelConfiguration);
                EXPECT_EQ(TextOf(dialog, ADDeviceDialog::IdChannels), "3");
                Click(dialog, IdOk);
            })
            .OnDialog(WriteProgram)
            .OnDialog([](QWidget& options) {
                EXPECT_FALSE(Control(options, ADSendOptionDialog::IdFixed).isVisible());
                Click(options, ADSendOptionDialog::IdCarriageReturn);
                Click(options, IdOk);
            })
            .OnDialog([](QWidget& options) {
                Click(options, ADSendOptionDialog::IdFixed);
                Type(options, ADSendOptionDialog::IdFixedLength, "7");
                Click(options, IdOk);
            })
            .OnMessage("Input error in line 3")
            .OnDialog([](QWidget& table) {
                Click(table, DialogSettingTable::IdAdd);
                TypeIntoCell(Control<XListCtrl>(table, DialogSettingTable::IdList), 0, 1, "SET $$$");
                Choose(table, DialogSettingTable::IdCombo, "Answer with line feed");
                Click(table, IdOk);
            })
            .OnDialog([](QWidget& input) {
                input.findChild<QLineEdit*>()->setText("1,1");
                Click(input, IdOk);
            })
            .OnMessage("Connection to device is OK!");
        ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    }
    EXPECT_EQ(instrument.Received(), "*IDN?\r");

    DeviceInterfaceData& device = GetDevice(DeviceCount() - 1);
    device.driverSettings.reset();
    ASSERT_TRUE(LoadDeviceConfiguration(DeviceScope::NotInUse));
    const ADDeviceSettings& settings = UniversalDriver::SettingsOf(device);
    EXPECT_THAT(device.channelNames, ElementsAre("T5", "T6", "Flow"));
    EXPECT_EQ(settings.commands[0].text, "MEAS?");
    EXPECT_EQ(settings.commands[1].fixedLength, 7);
    EXPECT_EQ(settings.testCommand.text, "*IDN?");
    EXPECT_THAT(settings.outputCommands, ElementsAre("SET $$$"));
    EXPECT_EQ(settings.outputReply, ADOutputReply::LineFeed);
    EXPECT_GE(FindAnalogOutput("ALLDRV - 1: AO1"), 0);
}

TEST(UniversalEditor, TagsLibraryAndSettingFilesAndWhatCancelLeaves)
{
    TestDevices devices;
    const int index = devices.Add(DeviceType::ALLDRV);
    ADDeviceSettings& settings = UniversalDriver::SettingsOf(GetDevice(index));
    settings.commands[0] = {.type = ADLineType::Evaluate, .channelName = "U"};
    const auto edit = [](QWidget& editor) {
        EXPECT_FALSE(Control(editor, Row(0).options).isVisible());
        Click(editor, Editor::IdLibrary);
        Click(editor, Row(0).options);
        EXPECT_EQ(TextOf(editor, Row(0).startLabel), "P1:");

        ScriptedPrompts user;
        user.inputs = {"1,2", "1,3"};
        user.files = {{TestPath("meter.adv")}, {TestPath("meter.adv")}, {TestPath("absent.adv")}};
        Click(editor, Editor::IdInsert);
        Click(editor, Editor::IdSave);
        Click(editor, Editor::IdDelete);
        EXPECT_EQ(TextOf(editor, Row(2).type), "No operation");
        Click(editor, Editor::IdLoad);
        Click(editor, Editor::IdLoad);
        EXPECT_EQ(TextOf(editor, Row(2).name), "U");

        Click(editor, Editor::IdReceiveOnly);
        EXPECT_FALSE(Control(editor, Row(2).name).isEnabled());
        auto& tags = Control<XListCtrl>(editor, Editor::IdTags);
        TypeIntoCell(tags, 1, 1, "Weight");
        TypeIntoCell(tags, 1, 3, "W");
        Click(editor, IdOk);
        TypeIntoCell(tags, 1, 4, "kg");
        Click(editor, IdOk);
        EXPECT_THAT(user.shown, ElementsAre("Unknown format!", testing::Truly([](const QString& message) {
                                                return message.startsWith("Error in tag list line 2");
                                            })));
    };
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Click(dialog, ADDeviceDialog::IdChannelConfiguration);
            Click(dialog, IdCancel);
        })
        .OnDialog(edit)
        .OnDialog([](QWidget& library) {
            Click(library, DialogADDll::IdActive);
            Control<XEdit>(library, DialogADDll::IdPath).setText(StandInFolder() + "/libuniversal_codec.so");
            Click(library, IdOk);
        })
        .OnDialog([](QWidget& options) {
            Click(options, DialogADEvaluateOptions::IdCallLibrary);
            Click(options, IdOk);
        });
    EXPECT_EQ(ADDeviceDialog(index).DoModal(), IdCancel);
    EXPECT_EQ(settings.commands[0].channelName, "U");
    EXPECT_FALSE(settings.IsReceiveOnly() || settings.library.active);
}

TEST(UniversalEditor, TheLockAndAMeasurementKeepTheProgramAsItIs)
{
    TestDevices devices;
    const int index = devices.Add(DeviceType::ALLDRV);
    ADDeviceSettings settings;
    settings.lockAlways = true;
    for (const bool measuring : {false, true}) {
        GetDevice(index).inUse = measuring;
        DialogDriver user;
        user.OnDialog([measuring](QWidget& editor) {
            const auto expectEditable = [&editor](bool editable) {
                for (const int id : std::vector<int>{Row(0).type, Editor::IdReceiveOnly, Editor::IdStart,
                                                     Editor::IdOptions, Editor::IdInsert, Editor::IdLibrary})
                    EXPECT_EQ(Control(editor, id).isEnabled(), editable) << id;
            };
            expectEditable(false);
            Click(editor, Editor::IdLock);
            expectEditable(!measuring);
            EXPECT_EQ(Control(editor, Editor::IdLoad).isEnabled(), !measuring);
            Click(editor, IdOk);
        });
        EXPECT_EQ(RunControlEditor(index, settings), 0);
    }
}
