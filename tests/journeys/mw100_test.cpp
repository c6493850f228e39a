#include "drivers/mx_mw/ui/mw_dialogs.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/saving/save_manager.h"
#include "support/mw100_unit.h"
#include "support/ui/modbus_steps.h"

namespace {

TEST(MW100Journey, ADetectedUnitIsRecordedUntilItsModulesChange)
{
    MW100Unit unit;
    unit.features.replace(4, "MATH2");
    RunningProgram program;
    DialogDriver user;
    user.OnDialog(PickModel("MW100"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DeviceDialog::IdInterface);
            Click(dialog, DialogMWDevice::IdAutoDetect);
            Click(dialog, MXModulePanel::IdSlotRates + 3);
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
    ASSERT_EQ(GetDevice(index).channels, MW100Unit::Inputs + 2);
    const auto project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 60; }, 30000));
    ScriptedPrompts prompts;
    prompts.answers = {REQ_CONFIRMED};
    EXPECT_TRUE(RunCommand(Cmd::Stop));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !project->IsMeasuring(); }, 30000));
    TheSaveManager().Drain();
    const DecodedFile file =
        DataFileDecoder({.channels = MW100Unit::Inputs + 2}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    ASSERT_GT(file.blocks.size(), 50u) << file.fault;
    EXPECT_EQ(file.blocks[50].values[1]->status, static_cast<int>(ValueStatus::Overflow));
    EXPECT_GT(file.blocks[50].values[15]->value, file.blocks[20].values[15]->value);
    EXPECT_EQ(project->channels[0].settings.unit, u"°C");

    unit.modules[1] = "1 : MX110-UNV-M10   ";
    user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
    RunCommand(Cmd::Start);
    EXPECT_TRUE(prompts.shown.join('\n').contains("Device has a different configuration"))
        << prompts.shown.join('\n').toStdString();
    EXPECT_FALSE(project->IsMeasuring());
}

} // namespace
