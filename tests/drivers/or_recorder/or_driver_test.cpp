#include "app/engine/engine_services.h"
#include "common/format.h"
#include "drivers/kit/management/setup_transfer.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "support/data_file_decoder.h"
#include "support/logged_messages.h"
#include "support/peers.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr int ComNumber = 7;
const QByteArray First = " 1      1.250\xE1"
                         "C\r\n";
const QByteArray Second = " 3     -20.00\xE3V\r\n";
const QByteArray End = "#END\r\n";

/// An OR1400 with the channels 1 and 3, on a serial line or on the network.
class ORRecorder : public testing::TestWithParam<bool> {
protected:
    ORRecorder()
    {
        UseTestFolderForProgram();
        device.timeout = 20;
        device.retries = 0;
        if (GetParam()) {
            auto tcp = std::make_unique<TcpPeer>();
            device.interfaceType = InterfaceType::ETHERNET;
            device.netAddress = TcpPeer::Address;
            device.address = tcp->Port();
            InitNetworkDevice(index);
            peer = std::move(tcp);
        } else {
            device.interfaceType = InterfaceType::COMPORT;
            device.address = ComNumber;
            peer = std::make_unique<PtyPeer>(ComNumber);
        }
    }

    ~ORRecorder() override { SendDeviceCommand(DEV_CMD_END_MEASUREMENT, index); }

    void Serve(const QByteArray& values, const QByteArray& setup = {})
    {
        peer->Serve([=](const QByteArray& request) {
            if (request.startsWith("OCD"))
                return values;
            return request.startsWith("OS") ? setup
                                            : QByteArray(request.startsWith("OE") ? "ERROR 000\r\n" : "ER00\r\n");
        });
    }

    void Prepare()
    {
        Serve(First + "noise\r\n" + Second + " 4      9.000 V\r\n" + End);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_CONTINUE);
        peer->StopServing();
        ASSERT_EQ(SendDeviceCommand(DEV_CMD_PREPARE_MEASUREMENT, index), DEV_STATUS_CONTINUE);
        if (auto* tcp = dynamic_cast<TcpPeer*>(peer.get()); tcp && tcp->ConnectionCount() < 2)
            tcp->Accept();
    }

    /// The values, "E" for an error; "failed" when the poll does.
    QString Poll(const QList<QByteArray>& pieces)
    {
        device.pollStep = 0;
        DeviceStatus status = SendDeviceCommand(DEV_CMD_GET_DATA, index);
        EXPECT_EQ(peer->ReadUntil(), "OCD\r\n");
        const auto step = [&] {
            if (status == DEV_STATUS_BUSY)
                status = SendDeviceCommand(DEV_CMD_GET_DATA, index);
            return status != DEV_STATUS_BUSY;
        };
        qsizetype sent = 0;
        for (const QByteArray& piece : pieces) {
            peer->Write(piece);
            sent += piece.size();
            Eventually([&] { return step() || PollDeviceReceiveBuffer(index) >= sent; });
        }
        Eventually(step);
        if (status != DEV_STATUS_DONE)
            return status == DEV_STATUS_ERROR ? "failed" : "hangs";
        QStringList values;
        for (int channel = 0; channel < device.scanChannelCount; ++channel) {
            const DeviceScanValue cell = GetScanValue(GetScanRecord(device, 0), channel);
            values += cell.status == ValueStatus::Valid ? QString::number(cell.value) : "E";
        }
        return values.join(' ');
    }

    TestDevices devices;
    const int index = devices.Add(DeviceType::OR1400, 2);
    DeviceInterfaceData& device = GetDevice(index);
    std::unique_ptr<Peer> peer;
};

INSTANTIATE_TEST_SUITE_P(SerialAndTcp, ORRecorder, testing::Bool());

TEST_P(ORRecorder, PlacesValuesByTheirNames)
{
    device.digitalInputsSwitch = 16;
    Prepare();
    EXPECT_EQ(device.channelNames.join(' '), "1 2 A1 A2 A3 A4 A5 A6 A7 A8 B1 B2 B3 B4 B5 B6 B7 B8");
    EXPECT_EQ(device.channelInfo[0].unit + device.channelInfo[1].unit + device.channelInfo[1].name, u"°CµV3");
    EXPECT_EQ(Poll({" B   00000001\r\n" + Second + First + " A   10100000\r\n#END"}),
              "1.25 -20 1 0 1 0 0 0 0 0 0 0 0 0 0 0 0 1");
    EXPECT_EQ(Poll({Second + " B   11\r\n#END"}), "E -20 E E E E E E E E 1 1 E E E E E E");
    EXPECT_EQ(Poll({" 1  **********C\r\n" + Second + "#END"}).left(5), "E -20");
    EXPECT_FALSE(TheEngine().channelsUnknown[index]) << "a broken sensor is no other range";
}

TEST_P(ORRecorder, SurvivesSplitShortSurplusAndGarbageReplies)
{
    Prepare();
    QByteArray garbage;
    for (int byte = 0; byte < 1024; ++byte)
        garbage += static_cast<char>(byte * 7);
    const std::pair<QList<QByteArray>, const char*> cases[] = {
        {{First.left(9), First.mid(9) + Second + "#E", "ND"}, "1.25 -20"},
        {{" 1      *****mV\r\n" + Second + "#END"}, "E -20"},
        {{" 1\r\n 3      none\r\n\r\n#END"}, "E E"},
        {{(First + "99      5.000 V\r\n A   11111111\r\n").repeated(50) + "#END"}, "1.25 E"},
        {{garbage + "\r\n" + Second + "#END"}, "E -20"},
        {{garbage.repeated(3), garbage.repeated(2)}, "failed"},
    };
    for (const auto& [pieces, values] : cases)
        EXPECT_EQ(Poll(pieces), values);
}

TEST_P(ORRecorder, AReplyWithoutEndIsAskedForAgainAndThenFails)
{
    Prepare();
    SetDeviceTimeout(index, 0.05);
    device.retries = 2;
    Serve(First);
    EXPECT_EQ(PollDevice(index), DEV_STATUS_ERROR);
    EXPECT_TRUE(Eventually([&] { return peer->Received().count("OCD") == 4; }));
    EXPECT_EQ(device.scanCount, 0);
}

TEST_P(ORRecorder, AChannelListWithoutEndFails)
{
    device.timeout = 0.05;
    Serve(First);
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_GET_DEVICE_INFO, index), DEV_STATUS_ERROR);
    EXPECT_EQ(device.openState, OpenState::Closed);
}

TEST_P(ORRecorder, SavesItsSetup)
{
    ScriptedPrompts user;
    Serve({}, "RI1,5V\r\nCU1,0\n" + End);
    user.files = {{TestPath("recorder.or4")}};
    ASSERT_TRUE(ReceiveSetup(index));
    EXPECT_EQ(ReadTestFile(TestPath("recorder.or4")),
              "ZELK Setup file\nDevice:\nOR1400\nsetup data:\nRI1,5V\r\nCU1,0\r\n#END\r\n");
    EXPECT_EQ(device.timeout.load(), 20);

    user.cancelAtPercent = 10;
    EXPECT_EQ(SendDeviceCommand(DEV_CMD_SETUP_EXPORT, index), DEV_STATUS_CANCELLED);
}

TEST_P(ORRecorder, RecordsAndResumesAfterItWasSwitchedOff)
{
    const QByteArray noSecond = " 2      *****mV\r\n" + End;
    Serve(First + noSecond);
    ScriptedDevice& neighbour = devices.AddScripted(1);
    neighbour.SetValues({42});
    EngineServices services;
    services.Start();
    const auto project = MakeDeviceProject(index);
    AddDeviceChannels(*project, neighbour.Index());
    project->settings.interval.seconds = 0.1;
    const auto recordWhile = [&](DeviceStatus status) {
        EXPECT_TRUE(Eventually([&] { return device.lastStatus == status; }));
        EXPECT_TRUE(Eventually([&, scans = project->run.scanCount + 2] { return project->run.scanCount >= scans; }));
    };
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    recordWhile(DEV_STATUS_CONTINUE);

    auto* const tcp = dynamic_cast<TcpPeer*>(peer.get());
    auto* const pty = dynamic_cast<PtyPeer*>(peer.get());
    SetDeviceTimeout(index, 0.2);
    tcp ? tcp->Vanish() : pty->Unplug();
    recordWhile(DEV_STATUS_ERROR);
    EXPECT_TRUE(Eventually([this] { return device.reported.load(); }));
    SetDeviceTimeout(index, 3);
    tcp ? tcp->Return() : pty->Plug();
    Serve(QByteArray(First).replace("1.250", "7.000") + noSecond);
    recordWhile(DEV_STATUS_CONTINUE);
    // Somebody chooses another range at the recorder.
    Serve(" 1      8.000 V\r\n" + noSecond);
    recordWhile(DEV_STATUS_CONTINUE);
    TheDAManager().RemoveProject(*project);
    services.Stop();
    EXPECT_THAT(LoggedMessageKinds(), testing::Contains(static_cast<MessageKind>(PollError::NoReply)));

    const DecodedFile file = DataFileDecoder({.channels = 3}).Decode(ReadTestFile(TestPath("Plant.dat")));
    QStringList states;
    for (const DecodedBlock& block : file.blocks) {
        QStringList cells;
        for (const auto& cell : block.values)
            cells += cell->status == 0 ? QString::number(cell->value) : Format("(%d)", cell->status);
        // Scans that only make up for a delay have no values at all.
        if (cells.last() == "42" && !states.endsWith(cells.join(' ')))
            states += cells.join(' ');
    }
    EXPECT_THAT(states, ElementsAre("1.25 (1) 42", "(4) (4) 42", "7 (1) 42", "(4) (4) 42"));
    EXPECT_EQ(project->channels[0].settings.unit, u"°C");
}

} // namespace
