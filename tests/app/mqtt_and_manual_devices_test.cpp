#include "drivers/kit/management/device_editing.h"
#include "drivers/manual/key_driver.h"
#include "drivers/manual/ui/key_channel_table.h"
#include "drivers/manual/ui/key_device_dialog.h"
#include "drivers/mqtt/mqtt_channel_lists.h"
#include "drivers/mqtt/mqtt_driver.h"
#include "drivers/mqtt/ui/mqtt_channel_dialog.h"
#include "drivers/mqtt/ui/mqtt_device_dialog.h"
#include "drivers/mqtt/ui/mqtt_read_list_ctrl.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/saving/save_manager.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "support/audit_lines.h"
#include "support/mqtt_broker.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

#include <QHeaderView>

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Mqtt = DialogMQTTDevice;
using Channels = MQTTChannelDialog;
using ReadList = MQTTReadListCtrl;
using Key = DialogKeyDrv;
using KeyTable = KeyChannelTable;

class DriverDialogs : public testing::Test {
protected:
    void Add(const QString& model, const std::function<void(DialogDriver&)>& script)
    {
        ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
        DialogDriver user;
        script(user.OnDialog(PickModel(model)));
        ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    }

    void ReloadFromFile()
    {
        GetDevice(index).driverSettings.reset();
        ASSERT_TRUE(LoadDeviceConfiguration(DeviceScope::NotInUse));
    }

    void StartProject()
    {
        project = MakeDeviceProject(index);
        project->settings.interval.seconds = 0.05;
        ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    }

    /// In the first channel of the data file.
    bool Records(float value) const
    {
        return Eventually([&] {
            QApplication::processEvents();
            TheSaveManager().Drain();
            const DecodedFile file =
                DataFileDecoder({.channels = GetDevice(index).channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
            return !file.blocks.empty() && file.blocks.back().values[0] == DecodedValue{0, value};
        });
    }

    RunningProgram program;
    const int index = DeviceCount();
    std::shared_ptr<CProject> project;
};

TEST_F(DriverDialogs, AnMqttDeviceIsAddedTestedAndRecorded)
{
    const TestCertificate certificate = MakeTestCertificate();
    MqttBroker broker({.needsLogin = true, .certificate = certificate});
    broker.Start();
    broker.Publish("plant/line1", R"({"t": 2.5})", true);
    const auto editDevice = [&](QWidget& dialog) {
        Type(dialog, Mqtt::IdUrl, broker.TlsUrl());
        Type(dialog, Mqtt::IdUserName, MqttBroker::User);
        Control<QLineEdit>(dialog, Mqtt::IdPassword).setText(MqttBroker::Password);
        Click(dialog, Mqtt::IdTest);
        Type(dialog, Mqtt::IdCaFile, certificate.certificateFile);
        Click(dialog, Mqtt::IdTest);
        Click(dialog, Mqtt::IdChannelConfiguration);
        EXPECT_EQ(TextOf(dialog, Mqtt::IdChannelCount), "1");
        Type(dialog, Mqtt::IdTimeout, "abc");
        Click(dialog, IdOk);
        Type(dialog, Mqtt::IdTimeout, "1,5");
        Click(dialog, IdOk);
    };
    const auto editChannels = [](QWidget& dialog) {
        Click(dialog, Channels::IdAdd);
        auto& list = Control<XListCtrl>(dialog, Channels::IdReadList);
        for (const auto& [column, text] : {std::pair(ReadList::Name, "T1"),
                                           {ReadList::Topic, "plant/+"},
                                           {ReadList::Item, "t"},
                                           {ReadList::Y1, "10"},
                                           {ReadList::Y2, "100"}})
            TypeIntoCell(list, 0, column, text);
        Click(dialog, IdOk);
    };
    Add("MQTT", [&](DialogDriver& user) {
        user.OnDialog(editDevice).OnMessage("certificate verify failed").OnMessage("Connection to device is OK!");
        user.OnDialog(editChannels).OnDialog([](QWidget& position) { Click(position, IdOk); });
        user.OnMessage("Invalid input!");
    });
    ReloadFromFile();
    EXPECT_EQ(GetDevice(index).timeout.load(), 1.5);
    StartProject();
    EXPECT_TRUE(Records(25));

    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Mqtt::IdUrl).isEnabled() || Control(dialog, Mqtt::IdPassword).isEnabled());
            Click(dialog, Mqtt::IdChannelConfiguration);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, IdOk).isEnabled() || Control(dialog, Channels::IdAdd).isEnabled());
            Click(dialog, IdCancel);
        });
    EXPECT_TRUE(EditDeviceSettings(index));
    broker.Publish("plant/line2", R"({"t": 3})");
    EXPECT_TRUE(Records(30));
}

TEST_F(DriverDialogs, CancelTakesBackTheAddressThatWasTested)
{
    Add("MQTT", [](DialogDriver& user) { user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); }); });
    const MQTTBrokerAccess before = MQTTDriver::SettingsOf(GetDevice(index)).access;
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            Type(dialog, Mqtt::IdUrl, "nonsense://");
            Click(dialog, Mqtt::IdTest);
            Click(dialog, IdCancel);
        })
        .OnMessage("Test connection failed!");
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(MQTTDriver::SettingsOf(GetDevice(index)).access, before);
}

TEST_F(DriverDialogs, TheMqttChannelListChecksItsCellsAndLosesNoEdit)
{
    MQTTDeviceSettings settings;
    for (const char* name : {"A", "B", "C"})
        settings.readChannels.push_back({.name = name, .topic = "a", .item = "t", .y1 = 16777215.5});
    Channels dialog(settings, false);
    dialog.show();
    auto& list = Control<XListCtrl>(dialog, Channels::IdReadList);
    ScriptedPrompts user;
    const QString file = TestPath("channels.txt");
    user.files = {{file}, {file}};
    user.inputs = {"bar", "1", "3,2"};
    user.choices = {4};

    TypeIntoCell(list, 1, ReadList::X1, "x");
    TypeIntoCell(list, 2, ReadList::Timeout, "y");
    Click(dialog, IdOk);
    TypeIntoCell(list, 1, ReadList::X1, "1,5");
    TypeIntoCell(list, 2, ReadList::Timeout, "60");
    list.SetCellCheck(1, ReadList::MarkColumn, 1);
    emit list.horizontalHeader()->sectionClicked(ReadList::Unit);
    emit list.horizontalHeader()->sectionClicked(ReadList::Decimals);
    EXPECT_EQ(dialog.ReadChannels()[1].decimals, 4);
    Click(dialog, Channels::IdExport);
    EXPECT_EQ(ReadTestFile(file), "B;a;t;1.5;16777215.5;0;0;bar;3600\r\n");
    Click(dialog, Channels::IdImport);
    Click(dialog, IdOk);
    Click(dialog, Channels::IdAdd);
    Click(dialog, IdOk);
    EXPECT_THAT(user.shown,
                ElementsAre("2: Syntax error!", "Line 3: Duplicated read channel name <B>", "4: Not defined"));

    TypeIntoCell(list, 0, ReadList::Name, "D");
    list.SetCellCheck(2, ReadList::MarkColumn, 1);
    list.SetCellCheck(3, ReadList::MarkColumn, 1);
    Click(dialog, Channels::IdRemove);
    Click(dialog, IdOk);
    EXPECT_FALSE(dialog.isVisible());
    QStringList names;
    for (const MQTTChannelInfo& channel : dialog.ReadChannels())
        names += channel.name;
    EXPECT_THAT(names, ElementsAre("D", "A", "B", "C"));
    EXPECT_EQ(dialog.ReadChannels()[1], settings.readChannels[0]);
}

TEST_F(DriverDialogs, AnMqttChannelListFromASpreadsheetIsUnderstood)
{
    const QString file = TestPath("channels.txt");
    WriteTestFile(file, "\uFEFF\u00D6fen Halle 1;a;t;0,5;10;0;1,5;\u00B0C\r\n\u00D6fen Halle 2;b;t;0;0;0;0;\r\n"
                        "\u00D6fen Hall2;c;t;0;0;0;0;\r\n");
    const MQTTDeviceSettings settings;
    Channels dialog(settings, false);
    ScriptedPrompts user;
    user.files = {{file}};
    user.inputs = {"1"};
    Click(dialog, Channels::IdImport);
    Click(dialog, IdOk);
    EXPECT_THAT(user.shown, IsEmpty());
    // Projects keep ten letters of a name, and may know the last one.
    EXPECT_EQ(QString::fromLatin1(FormatChannelListFile(dialog.ReadChannels())),
              "\u00D6fen Halle;a;t;0.5;10;0;1.5;\u00B0C;3600\r\n\u00D6fen Hall3;b;t;0;0;0;0;;3600\r\n"
              "\u00D6fen Hall2;c;t;0;0;0;0;;3600\r\n");
}

TEST_F(DriverDialogs, AnExportedMqttChannelListComesBackWithTheNamesThatProjectsKnow)
{
    MQTTDeviceSettings settings;
    const QString name = "\u00C3\u2013fen"; // as a list in UTF-8 once came in
    settings.readChannels = {{.name = name, .topic = "a", .item = "t"}};
    Channels dialog(settings, false);
    ScriptedPrompts user;
    user.files = {{TestPath("channels.txt")}, {TestPath("channels.txt")}};
    user.inputs = {"1"};
    Click(dialog, Channels::IdExport);
    Click(dialog, Channels::IdRemoveAll);
    Click(dialog, Channels::IdImport);
    ASSERT_EQ(dialog.ReadChannels().size(), 1u);
    EXPECT_EQ(dialog.ReadChannels()[0].name, name);
}

TEST_F(DriverDialogs, AManualDeviceRecordsWhatIsTypedDuringTheMeasurement)
{
    Add("KEYDRV", [](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
            auto& table = Control<XListCtrl>(dialog, Key::IdTable);
            TypeIntoCell(table, 0, KeyTable::Name, "#1");
            TypeIntoCell(table, 0, KeyTable::Value, "1,5");
            TypeIntoCell(table, 1, KeyTable::Value, "1234567");
            Choose(dialog, Key::IdChannelCount, "3");
            TypeIntoCell(table, 2, KeyTable::Name, "");
            Click(dialog, IdOk);
        });
    });
    ReloadFromFile();
    EXPECT_THAT(GetDevice(index).channelNames, ElementsAre("#1", "2", "3"));
    StartProject();
    EXPECT_TRUE(Records(1.5));

    TheAuditTrail().SetActive(true);
    DialogDriver user;
    for (const char* typed : {"1.5", "8"}) {
        user.OnDialog([typed](QWidget& dialog) {
            auto& table = Control<XListCtrl>(dialog, Key::IdTable);
            EXPECT_FALSE(table.GetCellInfo(0, KeyTable::Name)->editable);
            EXPECT_FALSE(Control(dialog, Key::IdChannelCount).isEnabled());
            TypeIntoCell(table, 0, KeyTable::Value, typed);
            Click(dialog, IdOk);
        });
        ASSERT_TRUE(RunCommand(Cmd::KeyInputValue));
    }
    EXPECT_TRUE(Records(8));
    EXPECT_EQ(KeyDriver::SettingsOf(GetDevice(index)).Get()[1].value, 1234567);
    EXPECT_EQ(AuditLines(AuditAction::SetupSent).size(), 1);
}

TEST_F(DriverDialogs, AManualValueThatIsNoNumberIsRefused)
{
    Add("KEYDRV", [](DialogDriver& user) {
        user.OnDialog([](QWidget& dialog) {
            auto& table = Control<XListCtrl>(dialog, Key::IdTable);
            for (const char* wrong : {"1,234", "abc", "1o5", "1.O5", "", "1e99"}) {
                TypeIntoCell(table, 0, KeyTable::Value, wrong);
                for (const int button : {IdOk, int{Key::IdSave}}) {
                    const ScriptedPrompts prompts;
                    Click(dialog, button);
                    EXPECT_TRUE(prompts.shown.join('|').startsWith(QString("\"%1\" is not").arg(wrong)))
                        << qPrintable(prompts.shown.join('|'));
                    EXPECT_TRUE(dialog.isVisible());
                }
            }
            TypeIntoCell(table, 0, KeyTable::Value, "-1,25");
            TypeIntoCell(table, 1, KeyTable::Value, "1,234.5 C");
            Click(dialog, IdOk);
        });
    });
    const KeyChannels channels = KeyDriver::SettingsOf(GetDevice(index)).Get();
    EXPECT_EQ(channels[0].value, -1.25f);
    EXPECT_EQ(channels[1].value, 1234.5f);
}

TEST_F(DriverDialogs, ManualChannelsTravelInSetupFiles)
{
    const QString file = TestPath("lab.KEY");
    const auto edit = [&](QWidget& dialog) {
        WriteTestFile(TestPath("other.KEY"), "ZELK Setup file\r\nDevice:\r\nMODBUS\r\nsetup data:\r\n0\r\n");
        ScriptedPrompts user;
        user.files = {{file}, {TestPath("other.KEY")}, {file}};
        Choose(dialog, Key::IdChannelCount, "1");
        Click(dialog, Key::IdSave);
        Choose(dialog, Key::IdChannelCount, "7");
        Click(dialog, Key::IdLoad);
        EXPECT_THAT(user.shown, ElementsAre("This file is not a KEYDRV setup!"));
        EXPECT_EQ(Control<XListCtrl>(dialog, Key::IdTable).GetCellText(6, KeyTable::Name), "7");
        Click(dialog, Key::IdLoad);
        EXPECT_EQ(TextOf(dialog, Key::IdChannelCount), "1");
        Click(dialog, IdOk);
    };
    Add("KEYDRV", [&](DialogDriver& user) { user.OnDialog(edit); });
    EXPECT_EQ(GetDevice(index).channels, 1);
    EXPECT_EQ(ReadTestFile(file),
              "ZELK Setup file\nDevice:\nKEYDRV\nsetup data:\n1,0,0,0,0\r\n0.000000,1,0,0,0\r\n1\r\n\r\n\r\n");

    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(Control<XListCtrl>(dialog, Key::IdTable).GetItemCount(), 1);
        Click(dialog, IdCancel);
    });
    DeviceCommandBlock block(DEV_CMD_SETUP_EDIT, NoDevice);
    block.deviceType = DeviceType::KEYDRV;
    block.fileName = file;
    ProcessDeviceCommand(nullptr, block);
}

} // namespace
