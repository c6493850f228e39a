#include "drivers/ir_demo/ui/ir_demo_dialog.h"

#include "common/system/program_folders.h"
#include "drivers/kit/management/device_editing.h"
#include "drivers/kit/management/setup_transfer.h"
#include "drivers/kit/thermal/ui/ir_options_dialog.h"
#include "drivers/ui/driver_dialog_list.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_types.h"
#include "support/child_process.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/frames/mdi_client.h"
#include "toolkit/frames/mdi_frame.h"
#include "workbench/main/window_openers.h"

#include <gtest/gtest.h>

using Dialog = DialogIRDemoDevice;
using Options = DialogIRDeviceOptions;

TEST(IRDemoDialog, ChoosesASequenceAndItsOptionsAndOpensTheZones)
{
    TestEngine engine;
    RegisterAllDriverDialogs();
    ProgramFolders folders = GetProgramFolders();
    folders.program = TestFolder();
    SetProgramFolders(folders);
    WriteTestFile(TestPath("IRDemo/a.idf"), "damaged");
    ChildProcess(ChildProcess::Python, {ProgramFolderOfBuild() + "/make_idf.py", TestPath("IRDemo/b.IDF"), "--size",
                                        "64x48", "--frames", "1"})
        .Process()
        .waitForFinished(60'000);
    CMDIClient area;
    int shownDevice = -1;
    TheWindowRegistry().Register(WindowKind::ThermalDevice, [&](const WindowRequest& request) {
        shownDevice = std::any_cast<ThermalRequest>(request.parameters).device;
        return nullptr;
    });

    const int index = engine.devices.Add(DeviceType::IRDEMO);
    ASSERT_TRUE(SaveCfgFile());
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) {
            EXPECT_TRUE(LoadDeviceConfiguration()) << "as when the service has changed it";
            EXPECT_EQ(TextOf(dialog, Dialog::IdSequence), "a.idf");
            Choose(dialog, Dialog::IdSequence, "b.IDF");
            Click(dialog, Dialog::IdOptions);
            Click(dialog, Dialog::IdZones);
        })
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Options::IdOverlayFile).isEnabled());
            EXPECT_FALSE(Control(dialog, Options::IdXFirst).isEnabled());
            Click(dialog, Options::IdRotateLeft);
            Click(dialog, Options::IdRotateRight);
            EXPECT_FALSE(Control<QCheckBox>(dialog, Options::IdRotateLeft).isChecked());
            Click(dialog, Options::IdUserAxes);
            Type(dialog, Options::IdXLast, "12.5");
            Choose(dialog, Options::IdYDivisions, "20");
            Click(dialog, Options::IdOverlay);
            Choose(dialog, Options::IdTransparency, "White");
            Click(dialog, IdOk);
        });
    TheExternalEdit().toolFile = "boiler.da2"; // in a maker's program that is still open
    ASSERT_TRUE(EditDeviceSettings(index));
    const ThermoViewSettings& image = IRDemoDriver::SettingsOf(GetDevice(index)).image;
    EXPECT_EQ(image.width, 48);
    EXPECT_EQ(image.height, 64);
    EXPECT_EQ(image.xAxisLast, 12.5f);
    EXPECT_EQ(image.yDivisions, 20);
    EXPECT_EQ(image.transparencyColor, 0xFFFFFFu);
    EXPECT_EQ(shownDevice, index);
    EXPECT_EQ(TheEditedCamera(), index);
    EXPECT_EQ(TheExternalEdit().toolFile, "boiler.da2");

    user.OnDialog([](QWidget& dialog) {
            Choose(dialog, Dialog::IdSequence, "a.idf");
            Click(dialog, Dialog::IdZones);
        })
        .OnMessage("Cannot load IR file");
    EXPECT_TRUE(EditDeviceSettings(index));
    EXPECT_EQ(image.width, 48);
}
