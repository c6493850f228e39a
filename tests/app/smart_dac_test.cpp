#include "drivers/smart_dac/ui/smart_dac_device_dialog.h"
#include "engine/project/saving/save_manager.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "support/smart_dac_recorder.h"
#include "support/test_engine.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

using Device = DialogSmartDacDevice;

TEST(SmartDacInTheProgram, ARecorderIsAddedDetectedAndRecorded)
{
    const RunningProgram program;
    const SmartDacRecorder recorder;
    const int index = DeviceCount();
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    DialogDriver user;
    user.OnDialog(PickModel("GX10"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, Device::IdInterface);
            Click(dialog, Device::IdAutoDetect);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
            Click(dialog, IdOk);
        })
        .OnMessage("Receive and use GX10 - 1 settings?");
    ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    ASSERT_EQ(GetDevice(index).channels, SmartDacRecorder::Channels);

    const std::shared_ptr<CProject> project = MakeDeviceProject(index);
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    EXPECT_TRUE(Eventually([] {
        QApplication::processEvents();
        TheSaveManager().Drain();
        const DecodedFile file =
            DataFileDecoder({.channels = SmartDacRecorder::Channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
        if (file.blocks.empty())
            return false;
        const DecodedBlock& block = file.blocks.back();
        return std::abs(block.values[0]->value - SmartDacRecorder::ValueAt(block.time)) < 0.11 &&
               block.values[3] == DecodedValue{0, 1.5};
    }));
}
