#include "drivers/dx/ui/dx_device_dialog.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/saving/save_manager.h"
#include "platform/io/fixed_ports.h"
#include "support/dx_recorder.h"
#include "support/ui/modbus_steps.h"

namespace {

constexpr int RecorderPort = 34260;

TEST(DXRecorderJourney, ADetectedRecorderIsRecordedWithItsOwnValues)
{
    DXRecorder recorder;
    recorder.channels = {{.number = 1, .unit = "^C", .decimals = 2, .raw = 2150}, {.number = 2, .raw = 0x7FFF}, {101}};
    TcpPeer peer;
    const platform::MovedPort moved(RecorderPort, peer.Port());
    recorder.Serve(peer);

    RunningProgram program;
    DialogDriver user;
    user.OnDialog(PickModel("DX2000"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DXDeviceDialog::IdInterface);
            Click(dialog, DXDeviceDialog::IdDetect);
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
    ASSERT_EQ(GetDevice(index).channels, 2);
    const auto project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
    ASSERT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 20; }, 30000));
    TheDAManager().RemoveProject(*project);
    TheSaveManager().Drain();

    const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    ASSERT_GT(file.blocks.size(), 20u) << file.fault;
    EXPECT_EQ(file.blocks[5].values[0], (DecodedValue{0, 21.5}));
    EXPECT_EQ(file.blocks[5].values[1]->status, static_cast<int>(ValueStatus::Overflow));
    EXPECT_EQ(project->channels[0].settings.unit, u"°C");
}

} // namespace
