#include "drivers/smart_dac/ui/smart_dac_device_dialog.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/saving/save_manager.h"
#include "support/smart_dac_recorder.h"
#include "support/ui/modbus_steps.h"

namespace {

TEST(SmartDacJourney, ADetectedRecorderIsRecordedWithAllKindsOfModules)
{
    SmartDacRecorder recorder;
    recorder.Equip({{"GX90XA-10-U2", 10}, {"GX90XP-10-11", 10}, {"GX90XA-10-C1", 10}, {"GX90UT-02-11", 26}});
    constexpr int Channels = 56 + 50 + 50;

    RunningProgram program;
    DialogDriver user;
    user.OnDialog(PickModel("GX10"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DialogSmartDacDevice::IdInterface);
            Click(dialog, DialogSmartDacDevice::IdAutoDetect);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
            Type(dialog, InterfaceDialog::IdTimeout, "20");
            Click(dialog, IdOk);
        })
        .OnMessage("different configuration");
    ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
    ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
    const int index = DeviceCount() - 1;
    ASSERT_EQ(GetDevice(index).channels, Channels);
    const auto project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 20; }, 30000));
    TheDAManager().RemoveProject(*project);
    TheSaveManager().Drain();

    const DecodedFile file =
        DataFileDecoder({.channels = Channels}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    ASSERT_GT(file.blocks.size(), 20u) << file.fault;
    const auto& values = file.blocks[5].values;
    EXPECT_EQ(values[1]->status, static_cast<int>(ValueStatus::Overflow));
    for (const int channel : {12, 25, 40, 60, 120})
        EXPECT_EQ(values[channel], (DecodedValue{0, 12.345F})) << channel;
    EXPECT_EQ(project->channels[0].settings.unit, u"°C");
}

} // namespace
