#include "drivers/cards/ui/card_device_dialog.h"
#include "drivers/hp34970/hp34970_driver.h"
#include "engine/project/saving/save_manager.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "platform/io/fixed_ports.h"
#include "support/scpi_instrument.h"
#include "support/test_engine.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

namespace {

/// Adds the model, with its cards as detected, and records it until the condition holds for the newest scan.
void AddAndRecord(const QString& model, Peer& peer, ScpiInstrument& instrument, int channels,
                  const std::function<bool(const DecodedBlock&)>& isRight)
{
    instrument.Serve(peer);
    const RunningProgram program;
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
    ASSERT_EQ(GetDevice(index).channels, channels);

    const std::shared_ptr<CProject> project = MakeDeviceProject(index);
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    EXPECT_TRUE(Eventually([&] {
        QApplication::processEvents();
        TheSaveManager().Drain();
        const DecodedFile file = DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath("Plant.dat")));
        return !file.blocks.empty() && isRight(file.blocks.back());
    }));
}

} // namespace

TEST(CardInstrumentsInTheProgram, ASwitchUnitIsDetectedAndRecorded)
{
    SwitchUnit unit;
    unit.cards = {{1, "34901A"}};
    unit.values = {{102, 2.5}};
    TcpPeer peer;
    const platform::MovedPort moved(5025, peer.Port());
    AddAndRecord("34970A", peer, unit, 22, [](const DecodedBlock& block) {
        return block.values[1] == DecodedValue{0, 2.5};
    });
}

TEST(CardInstrumentsInTheProgram, AMultimeterIsDetectedAndRecorded)
{
    ScannerMultimeter instrument;
    instrument.identification = "KEITHLEY INSTRUMENTS INC.,MODEL 2701,1,A";
    instrument.cards = "7706,NONE";
    instrument.values = {{102, 2.5}};
    TcpPeer peer;
    const platform::MovedPort moved(1394, peer.Port());
    AddAndRecord("KE2701", peer, instrument, 20, [](const DecodedBlock& block) {
        return block.values[1] == DecodedValue{0, 2.5};
    });
}
