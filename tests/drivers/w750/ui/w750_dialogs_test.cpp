// The dialogs of the W750 driver, as the user goes through them.

#include "common/files/file_content.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/ui/driver_dialog_list.h"
#include "drivers/w750/ui/qorn_dialog.h"
#include "drivers/w750/ui/setup_dialogs.h"
#include "drivers/w750/ui/w750_device_dialog.h"
#include "drivers/w750/ui/w750_list_ctrl.h"
#include "drivers/w750/ui/w750_setup_dialog.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/w750/w750_layout.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/io_lists/io_lists.h"
#include "engine/devices/table/device_types.h"
#include "platform/io/fixed_ports.h"
#include "support/audit_lines.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/printouts.h"
#include "support/w750_unit.h"

#include <QHeaderView>
#include <QTabWidget>

#include <gmock/gmock.h>

using testing::ElementsAre;
using Device = DialogW750Device;
using Qorn = DialogW750QORN;
using Editor = DialogW750EditSetup;
using Column = W750SetupColumn;

namespace {

class W750Dialogs : public testing::Test {
protected:
    W750Dialogs()
    {
        RegisterAllDriverDialogs();
        TheAuditTrail().SetActive(true);
        DeviceInterfaceData& device = GetDevice(index);
        device.interfaceType = InterfaceType::ETHERNET;
        device.netAddress = "127.0.0.1";
        device.secAddress = 1;
        device.timeout = 1e5; // The clock leaps while a reply is awaited.
        InitNetworkDevice(index);
    }

    QString Modules() const
    {
        QStringList modules;
        for (const W750ModuleInfo& module : settings.modules)
            modules += QString("%1/%2").arg(module.identifier).arg(module.variant);
        return modules.join(' ');
    }

    TestEngine engine;
    DialogDriver user;
    ScriptedPrompts prompts;
    W750Unit unit;
    const platform::MovedPort moved{502, unit.server->Port()};
    const int index = engine.devices.Add(DeviceType::W750);
    W750DeviceInfo& settings = W750Driver::SettingsOf(GetDevice(index));
};

TEST_F(W750Dialogs, ModulesAreDetectedAndEdited)
{
    unit.SetModules(352, {467, 0x8401, 404});
    prompts.answers = {REQ_CONFIRMED};
    prompts.inputs = {"2", "99,2"};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, Device::IdDetect);
        EXPECT_EQ(TextOf(dialog, Device::IdCoupler), "352: 0030DE0102AB");
        Click(dialog, Device::IdInsert);
        Click(dialog, Device::IdInsert);
        auto& modules = Control<W750ListCtrl>(dialog, Device::IdModules);
        EXPECT_EQ(modules.GetItemCount(), 6);
        ClickCellAt(modules, 5, 0);
        Click(dialog, Device::IdDelete);
        EXPECT_EQ(modules.GetCellText(3, 2), "STD");
        EXPECT_EQ(modules.GetCellText(0, 5), "AI1; AI2");
        Choose(dialog, Device::IdMarkerCount, "7");
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(Modules(), "467/0 400/0 33793/0 404/0 400/0");
    EXPECT_EQ(GetDevice(index).serial, "0030DE0102AB");
    EXPECT_EQ(settings.markerCount, 0); // A coupler has none.
    EXPECT_EQ(GetDevice(index).channels, 2 + 2 + 4 + 1 + 2);
}

TEST_F(W750Dialogs, AControllerThatCannotListItsModulesKeepsTheUsersList)
{
    unit.SetModules(8202, {});
    settings.modules = {{.identifier = 467}};
    user.OnDialog([](QWidget& dialog) {
        Click(dialog, Device::IdDetect);
        EXPECT_EQ(TextOf(dialog, Device::IdCoupler), "8202: 0030DE0102AB");
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(Modules(), "467/0");
    EXPECT_THAT(prompts.shown, ElementsAre("Unable to read module configuration.\nPossibly this function is not "
                                           "supported by the device!"));
}

/// 467 is an analog input of 2 channels, 0x8402 a digital output of 4.
TEST_F(W750Dialogs, ChannelsAndOutputsOfProjectsFollowAModuleThatIsDetectedInAnotherSlot)
{
    settings.modules = {{.identifier = 467}, {.identifier = 0x8402}};
    BuildModuleLayout(settings);
    settings.userScalings.at(0).x2 = 5;
    GetDevice(index).active = true;
    SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    InitDeviceIoLists();
    const std::shared_ptr<CProject> project = engine.MakeProject(index);
    const QString name = GetDevice(index).name;
    project->channels[0].settings.outputs[0].outputName = name + ": DO1";
    const auto detect = [&](std::vector<std::uint16_t> modules, std::deque<RequestResult> answers) {
        unit.SetModules(352, std::move(modules));
        prompts.answers = std::move(answers);
        user.OnDialog([](QWidget& dialog) {
            Click(dialog, Device::IdDetect);
            Click(dialog, IdOk);
        });
        EXPECT_TRUE(EditDeviceSettings(index));
        return project->channels[0].settings.inputName + ' ' + project->channels[0].settings.outputs[0].outputName;
    };

    EXPECT_EQ(detect({455, 0x8202, 467, 0x8402}, {REQ_CONFIRMED}), "AI5 " + name + ": DO3");
    EXPECT_EQ(settings.userScalings.at(4).x2, 5);
    EXPECT_EQ(detect({467, 455, 467, 0x8402}, {REQ_CONFIRMED, REQ_CANCEL}), "AI5 " + name + ": DO3");
    EXPECT_THAT(prompts.shown.back().toStdString(), testing::HasSubstr("than before: 750-467."));
    EXPECT_EQ(Modules(), "455/0 33282/0 467/0 33794/0");
}

TEST(W750ModuleTypes, StandForIdentifiers)
{
    const W750ModuleTypes types;
    for (const auto& [name, identifier] : {std::pair{"Digital output (n=4)", 0x8402},
                                           {"Digital input (n=1)", 0x8100},
                                           {"467 Analog input", 467},
                                           {"400 Digital input", 400}}) {
        const int choice = static_cast<int>(types.Names().indexOf(name));
        ASSERT_GE(choice, 0) << name;
        EXPECT_EQ(types.IdentifierAt(choice), identifier);
        EXPECT_EQ(types.ChoiceOf(identifier), choice);
    }
    EXPECT_EQ(types.Names()[types.ChoiceOf(0x8803)], "Digital input (n=4)");
}

TEST_F(W750Dialogs, ANewPasswordSurvivesCancel)
{
    bool isRefused = true;
    settings.controllerCode = 881;
    settings.qornVersion = 4;
    unit.StartQorn(W750Unit::PlainCommands,
                   [&](const QByteArray&) { return isRefused ? QByteArray("\xFF\0", 2) : QByteArray(2, '\0'); });
    prompts.inputs = {"old", "new1", "old", "new2"};
    user.OnDialog([&](QWidget& dialog) {
        user.OnDialog([&](QWidget& qorn) {
            Click(qorn, Qorn::IdChangePassword);
            EXPECT_EQ(settings.qornPassword, "");
            isRefused = false;
            Click(qorn, Qorn::IdChangePassword);
            Click(qorn, IdCancel);
        });
        Click(dialog, Device::IdQorn);
        Click(dialog, IdCancel);
    });
    EXPECT_FALSE(EditDeviceSettings(index));
    EXPECT_EQ(settings.qornPassword, "new2");
    EXPECT_THAT(prompts.shown, ElementsAre("Operation failed!", "New QORN password set in controller and ZELK."));
    EXPECT_TRUE(std::ranges::all_of(prompts.inputPrompts,
                                    [](const InputPrompt& prompt) { return prompt.flags.Has(XSI_PASSWORD); }));
    EXPECT_EQ(AuditLines(AuditAction::DeviceSettingChanged).size(), 1);
}

TEST_F(W750Dialogs, ChangesAreToldToTheAuditTrail)
{
    user.OnDialog([this](QWidget& dialog) {
        user.OnDialog([](QWidget& qorn) {
            Type(qorn, Qorn::IdFtpPort, "2121");
            Type(qorn, Qorn::IdFtpPassword, "topsecret");
            Choose(qorn, Qorn::IdSampleRate, "5s");
            Click(qorn, Qorn::IdUseSetup);
            Click(qorn, Qorn::IdUseMath);
            Click(qorn, Qorn::IdUseSetup);
            EXPECT_FALSE(Control<QCheckBox>(qorn, Qorn::IdUseMath).isChecked());
            Click(qorn, IdOk);
        });
        Click(dialog, Device::IdQorn);
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_THAT(
        AuditLines(AuditAction::DeviceSettingChanged),
        ElementsAre("W750 - 1: QORN Auto-Backup: Active Off(Off), Sampling 5s(1s), File size 1h(1h), Low mem 0(0)",
                    "W750 - 1: FTP download login/password/port changed! Port 21(2121)"));
}

TEST_F(W750Dialogs, ASetupIsEditedOnAllPages)
{
    const QString path = TestPath("boiler.bin");
    W750SetupImage setup;
    setup.digitalOutputCount = 4;
    setup.channels[0].type = setup.channels[1].type = 467;
    ASSERT_TRUE(WriteW750SetupFile(path, setup));
    const PdfPrinters printers;
    prompts.choices = {2};
    user.OnDialog([this](QWidget& dialog) {
        const auto page = [&dialog](int position, int id) -> XListCtrl& {
            dialog.findChild<QTabWidget*>()->setCurrentIndex(position);
            return Control<XListCtrl>(dialog, id);
        };
        XListCtrl& inputs = page(0, Editor::IdInputPage);
        ClickCellAt(inputs, 1, Column::Scaling);
        Click(dialog, Editor::IdSave);
        TypeIntoCell(inputs, 1, Column::SpanMax, "20");
        TypeIntoCell(inputs, 1, Column::Unit, "bar");
        TypeIntoCell(page(2, Editor::IdMathTable), 0, Column::Formula, "x1+x2");
        ClickCellAt(page(2, Editor::IdMathTable), 0, Column::On);
        XListCtrl& rtu = page(3, Editor::IdRtuTable);
        ClickCellAt(rtu, 2, 0);
        QHeaderView& headings = *rtu.horizontalHeader();
        const QPoint heading(headings.sectionViewportPosition(Column::Port) + 10, 5);
        QTest::mouseClick(headings.viewport(), Qt::LeftButton, {}, heading);
        EXPECT_EQ(rtu.GetCellText(2, Column::Port), "1");
        user.OnDialog([](QWidget& port) {
            Choose(port, DialogQORNRTUComSettings::IdBaudRate, "19200");
            Choose(port, DialogQORNRTUComSettings::IdDataBits, "8");
            Click(port, IdOk);
        });
        ClickCellAt(rtu, 2, Column::Port, true);
        user.OnDialog([](QWidget& registers) {
            auto& list = Control<XListCtrl>(registers, DialogQORNMBAddress::IdList);
            TypeIntoCell(list, 0, 1, "9999");
            Click(registers, IdOk);
            TypeIntoCell(list, 0, 1, "412001");
            TypeIntoCell(list, 0, 2, "150");
            Click(registers, IdOk);
        });
        ClickCellAt(rtu, 2, Column::Registers, true);
        EXPECT_EQ(rtu.GetCellText(2, Column::Registers), "(100) 412001 - 412200");
        TypeIntoCell(page(4, Editor::IdTcpTable), 0, Column::Host, "plc:503");
        TypeIntoCell(page(5, Editor::IdOutputsTable), 0, Column::Address, "77");
        user.OnDialog([](QWidget& outputs) {
            ClickCellAt(Control<XListCtrl>(outputs, 102), 8, 0);
            Click(outputs, IdOk);
        });
        Click(dialog, Editor::IdDeEnergize);
        user.OnDialog([](QWidget& printer) { dynamic_cast<QDialog&>(printer).accept(); });
        Click(dialog, Editor::IdPrint);
        Click(dialog, Editor::IdSave);
    });
    EditSetup(index, path);
    EXPECT_THAT(prompts.shown, ElementsAre("Input error in line 2", "Input error in line 1"));
    const std::optional<W750SetupImage> saved = ReadW750SetupFile(path);
    ASSERT_TRUE(saved);
    EXPECT_TRUE(saved->channels[1].scaled);
    EXPECT_EQ(saved->channels[1].spanMax, 20);
    EXPECT_EQ(saved->channels[1].unit, "bar");
    EXPECT_EQ(saved->mathChannels[0].formulas, "X1+X2\nX1;X2;+");
    EXPECT_EQ(FormatModbusRegisterList(saved->rtuDevices[2].registers), "(100) 412001 - 412200");
    EXPECT_EQ(saved->rtuDevices[2].port, 2);
    EXPECT_EQ(saved->ports[1].baudRate, 1920);
    EXPECT_EQ(saved->ports[1].dataBits, 8);
    EXPECT_EQ(saved->tcpDevices[0].port, 503);
    EXPECT_EQ(saved->outputs[0].address, 77);
    EXPECT_TRUE(saved->deEnergized[8]);
    EXPECT_EQ(AuditLines(AuditAction::SetupEdited).size(), 1);
    ASSERT_EQ(printers.documents.size(), 1U);
    const QString printed = PdfPages(printers.documents[0].file).join(' ');
    EXPECT_TRUE(printed.contains("Input/range (boiler)") && printed.contains("x1+x2"));
    EXPECT_FALSE(printed.contains("MBRTU"));
}

} // namespace
