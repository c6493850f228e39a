#include "drivers/cards/ui/card_device_dialog.h"
#include "engine/project/saving/save_manager.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "platform/io/fixed_ports.h"
#include "support/ke3706_instrument.h"
#include "support/m300_instrument.h"
#include "support/scpi_instrument.h"
#include "support/test_engine.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

#include <QElapsedTimer>

namespace {

constexpr double ExampleInterval = 0.1;

class CardInstrumentsInTheProgram : public testing::Test {
protected:
    /// With its cards as they are detected.
    void AddAndStart(const QString& model, int inputs)
    {
        const int index = DeviceCount();
        ASSERT_TRUE(RunCommand(Cmd::DeviceConfiguration));
        DialogDriver user;
        user.OnDialog(PickModel(model))
            .OnDialog([](QWidget& dialog) {
                Click(dialog, CardDeviceDialog::IdInterface);
                Click(dialog, CardDeviceDialog::IdAutoDetect);
                Click(dialog, IdOk);
            })
            .OnDialog([](QWidget& dialog) {
                Type(dialog, InterfaceDialog::IdNetAddress, "127.0.0.1");
                Click(dialog, IdOk);
            })
            .OnMessage("different configuration");
        ASSERT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
        ASSERT_EQ(GetDevice(index).channels, inputs);
        channels = inputs;
        ASSERT_EQ(StartTestProject(*MakeDeviceProject(index)), StartResult::Started);
    }

    /// In the newest scan of the data file.
    bool IsRecorded(int channel, float value) const
    {
        return Eventually([&] {
            QApplication::processEvents();
            TheSaveManager().Drain();
            const DecodedFile file =
                DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
            return !file.blocks.empty() && file.blocks.back().values[channel] == DecodedValue{0, value};
        });
    }

    const RunningProgram program{QString::number(ExampleInterval)};
    SwitchUnit unit;
    ScannerMultimeter instrument;
    TcpPeer peer;
    int channels = 0;
};

} // namespace

TEST_F(CardInstrumentsInTheProgram, ASwitchUnitIsDetectedAndRecorded)
{
    unit.cards = {{1, "34901A"}};
    unit.values = {{102, 2.5}};
    const platform::MovedPort moved(5025, peer.Port());
    unit.Serve(peer);
    AddAndStart("34970A", 22);
    EXPECT_TRUE(IsRecorded(1, 2.5F));
}

TEST_F(CardInstrumentsInTheProgram, AMultimeterThatVanishesHoldsNoOtherDeviceUp)
{
    instrument.identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2701,1,A";
    instrument.cards = "7706,NONE";
    instrument.values = {{102, 2.5}};
    const platform::MovedPort moved(1394, peer.Port());
    instrument.Serve(peer);
    AddAndStart("KE2701", 20);
    EXPECT_TRUE(IsRecorded(1, 2.5F));

    QElapsedTimer time;
    time.start();
    const int scansBefore = program.project->run.scanCount;
    peer.Vanish();
    instrument.values = {{102, 3.5}};
    QTest::qWait(1500);
    peer.Return();
    instrument.Serve(peer);
    EXPECT_TRUE(IsRecorded(1, 3.5F));
    EXPECT_GE(program.project->run.scanCount - scansBefore, time.elapsed() / 1000.0 / ExampleInterval * 0.95 - 2);
}

TEST_F(CardInstrumentsInTheProgram, ASwitchWithAMultimeterIsDetectedAndRecorded)
{
    KE3706Instrument system;
    system.cards = {{1, 3721}};
    system.values = {{1002, 2.5F}};
    const platform::MovedPort moved(5025, system.peer.Port());
    AddAndStart("KE3706", 42);
    EXPECT_TRUE(IsRecorded(1, 2.5F));
    EXPECT_EQ(system.TakeState().refused, QStringList());
}

TEST_F(CardInstrumentsInTheProgram, AnInstrumentBehindVxi11IsDetectedAndRecorded)
{
    M300Instrument system;
    system.values = {{202, 2.5}};
    AddAndStart("M300", 20);
    EXPECT_TRUE(IsRecorded(1, 2.5F));
    EXPECT_EQ(system.TakeState().refused, QStringList());
}
