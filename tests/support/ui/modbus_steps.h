#pragma once

// Plays the user who adds a Modbus device and measures with it, in the windows of a RunningProgram:
//
//     DialogDriver user;
//     const int index = AddModbusDevice(user, server.Port(), {.count = 2, .address = 40001});
//     const auto project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));

#include "drivers/kit/ui/insert_channels_dialog.h"
#include "drivers/modbus/ui/modbus_device_dialog.h"
#include "drivers/modbus/ui/modbus_list_ctrl.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "support/scripted_prompts.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/grid_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

struct RegisterRun {
    int count = 1;
    int address = 40001;
    QString format = "INT";
};

/// For the dialog behind "Insert channels...".
inline DialogDriver::Step InsertRun(const RegisterRun& run)
{
    return [run](QWidget& dialog) {
        Type(dialog, DialogInsertChannels::IdCount, QString::number(run.count));
        Type(dialog, DialogInsertChannels::IdAddress, QString::number(run.address));
        Choose(dialog, DialogInsertChannels::IdFormat, run.format);
        Click(dialog, IdOk);
    };
}

/// For the interface dialog.
inline DialogDriver::Step UseLoopbackPort(int port)
{
    return [port](QWidget& dialog) {
        Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
        Type(dialog, InterfaceDialog::IdNetPort, QString::number(port));
        Type(dialog, InterfaceDialog::IdTimeout, "20,5");
        Click(dialog, IdOk);
    };
}

/// Opens the device manager, adds unit 1 at that port, enters its registers and tests it. `more` works on the device's
/// dialog before the test. Returns the device's index.
inline int AddModbusDevice(DialogDriver& user, int port, const RegisterRun& run, const DialogDriver::Step& more = {})
{
    user.OnDialog(PickModel("MODBUS"))
        .OnDialog([more](QWidget& dialog) {
            Click(dialog, DialogModbusDevice::IdInterface);
            Choose(dialog, DialogModbusDevice::IdUnit, "1");
            Click(dialog, DialogModbusDevice::IdInsert);
            if (more)
                more(dialog);
            Click(dialog, DialogModbusDevice::IdTest);
            Click(dialog, IdOk);
        })
        .OnDialog(UseLoopbackPort(port))
        .OnDialog(InsertRun(run))
        .OnMessage("Connection to device is OK!");
    EXPECT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    EXPECT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    return DeviceCount() - 1;
}

/// Makes a project with a channel for each input of the device, scanned 20 times a second, saves it and starts it.
inline std::shared_ptr<CProject> StartProjectWith(DialogDriver& windows, int deviceIndex, const QString& path)
{
    ScriptedPrompts user;
    user.choices = {0};
    EXPECT_TRUE(RunCommand(Cmd::NewProject));
    QApplication::processEvents();
    ConfigView& view = dynamic_cast<ConfigView&>(*ActiveXView());
    const std::shared_ptr<CProject> project = view.Project();
    const DeviceInterfaceData& device = GetDevice(deviceIndex);

    Type(view, ConfigView::IdSampleRate, "0,05");
    const QStringList devices = GetColumnChoices(view.Session(), ConfigColumn::Device);
    const QString entry = devices.filter(GetDeviceTypeName(device.type)).value(0);
    ChooseInCell(view.Grid(), 1, ConfigColumn::Device, static_cast<int>(devices.indexOf(entry)));
    for (int number = 2; number <= device.channels; ++number)
        Click(view, ConfigView::IdAddOne);
    user.files = {{path}};
    Click(view, ConfigView::IdSave);

    windows.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
    EXPECT_TRUE(RunCommand(Cmd::Start));
    EXPECT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 0; }, 30000))
        << qPrintable(user.shown.join('\n'));
    return project;
}
