#include "drivers/darwin/ui/darwin_dialog.h"
#include "drivers/kit/ui/standard_dialogs.h"
#include "drivers/xl100/ui/xl_dialogs.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/saving/save_manager.h"
#include "platform/io/fixed_ports.h"
#include "support/darwin_unit.h"
#include "support/dx_recorder.h"
#include "support/standard_recorder.h"
#include "support/ui/modbus_steps.h"

namespace {

class OlderRecordersJourney : public testing::Test {
protected:
    /// With the device that the dialogs of `user` set up. Returns what the recording holds.
    DecodedFile Record(int channels)
    {
        EXPECT_TRUE(RunCommand(Cmd::DeviceConfiguration));
        EXPECT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
        const int index = DeviceCount() - 1;
        EXPECT_EQ(GetDevice(index).channels, channels);
        const auto project = StartProjectWith(user, index, program.example.Path("Boiler.pro"));
        EXPECT_TRUE(QTest::qWaitFor([&] { return project->run.scanCount > 20; }, 30000));
        TheDAManager().RemoveProject(*project);
        TheSaveManager().Drain();
        EXPECT_EQ(project->channels[1].settings.unit, u"°C");
        return DataFileDecoder({.channels = channels}).Decode(ReadTestFile(program.example.Path("Boiler.dat")));
    }

    RunningProgram program;
    DialogDriver user;
};

TEST_F(OlderRecordersJourney, ADetectedDarwinSystemIsRecordedInItsFastMode)
{
    constexpr int DarwinPort = 34150;
    DarwinUnit unit;
    unit.fillsBuffer = true;
    for (int input = 1; input <= 10; ++input)
        unit.channels.push_back({.name = QByteArray::number(input).rightJustified(3, '0'), .raw = 215, .unit = " C"});
    TcpPeer peer;
    const platform::MovedPort moved(DarwinPort, peer.Port());
    unit.Serve(peer);
    user.OnDialog(PickModel("DA100"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DarwinDialog::IdInterface);
            Click(dialog, DarwinDialog::IdAutoDetect);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Click(dialog, InterfaceDialog::IdEthernet);
            Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
            Type(dialog, InterfaceDialog::IdTimeout, "20");
            Click(dialog, IdOk);
        })
        .OnMessage("are equal");
    const DecodedFile file = Record(10);
    ASSERT_GT(file.blocks.size(), 20u) << file.fault;
    EXPECT_EQ(file.blocks[5].values[9], (DecodedValue{0, 21.5}));
    EXPECT_FALSE(unit.TakeCommands({"_D0"}).isEmpty());
}

/// On the network, with its own times.
class SmallRecordersJourney : public OlderRecordersJourney {
protected:
    void SetUpAndRecord(const char* model, int port)
    {
        recorder.model = model;
        recorder.channels.front() = {.number = 1, .raw = 215};
        recorder.channels[1] = {.number = 2, .unit = "^C", .raw = 0x7FFF};
        TcpPeer peer;
        const platform::MovedPort moved(port, peer.Port());
        recorder.Serve(peer);
        user.OnDialog(PickModel(model))
            .OnDialog([](QWidget& dialog) {
                Click(dialog, DeviceDialog::IdInterface);
                Type(dialog, DialogXLDevice::IdChannels, "2");
                Click(dialog, DeviceDialog::IdTest);
                Click(dialog, IdOk);
            })
            .OnDialog([](QWidget& dialog) {
                Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
                Type(dialog, InterfaceDialog::IdTimeout, "20");
                Click(dialog, IdOk);
            })
            .OnMessage("Connection to device is OK!");
        const DecodedFile file = Record(2);
        ASSERT_GT(file.blocks.size(), 20u) << file.fault;
        EXPECT_EQ(file.blocks[5].values[0], (DecodedValue{0, 21.5}));
        EXPECT_EQ(file.blocks[5].values[1]->status, static_cast<int>(ValueStatus::Overflow));
    }

    DXRecorder recorder;
};

TEST_F(SmallRecordersJourney, AUR20000IsRecorded)
{
    recorder.channels.resize(2);
    SetUpAndRecord("UR20000", 34260);
}

TEST_F(SmallRecordersJourney, AnXL100IsRecordedWithItsPulseDigitalAndMathChannels)
{
    recorder.channels = {{1}, {2}, {3}, {4}, {5}};
    for (int number = 31; number <= 62; ++number)
        recorder.channels.push_back({.number = number});
    SetUpAndRecord("XL100", 34339);
}

TEST_F(OlderRecordersJourney, ATestedChartRecorderIsRecordedWithItsOwnValues)
{
    StandardRecorder recorder;
    recorder.channels = {{215}, {0x7E7E, 0, " C"}};
    PtyPeer line(7);
    recorder.Serve(line);
    user.OnDialog(PickModel("HR2300"))
        .OnDialog([](QWidget& dialog) {
            Click(dialog, DeviceDialog::IdInterface);
            Type(dialog, StandardDeviceDialog::IdChannels, "2");
            Click(dialog, DeviceDialog::IdTest);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Choose(dialog, InterfaceDialog::IdRs232Port, "COM7:");
            Type(dialog, InterfaceDialog::IdTimeout, "20");
            Click(dialog, IdOk);
        })
        .OnMessage("Connection to device is OK!");
    const DecodedFile file = Record(2);
    ASSERT_GT(file.blocks.size(), 20u) << file.fault;
    EXPECT_EQ(file.blocks[5].values[0], (DecodedValue{0, 21.5}));
    EXPECT_EQ(file.blocks[5].values[1]->status, static_cast<int>(ValueStatus::Overflow));
}

} // namespace
