// The service on a bus of its own, driven by dbus-send.

#include "features/automation/ui/tron_server.h"
#include "platform/process.h"
#include "support/child_process.h"
#include "support/example_folder.h"
#include "support/peers.h"

#include <gmock/gmock.h>

#include <QElapsedTimer>
#include <QUuid>

#include <array>
#include <thread>

namespace {

class TronJourney : public testing::Test {
protected:
    explicit TronJourney(const QStringList& options = {}) : example("0.02", options, u"\u03A9"_qs) {}

    /// One that lets every user in.
    static QStringList BusArguments()
    {
        WriteTestFile(TestPath("bus.conf"),
                      "<busconfig><listen>unix:abstract=zelk" + QUuid::createUuid().toByteArray(QUuid::Id128) +
                          "</listen><policy context='default'><allow user='*'/><allow own='*'/>"
                          "<allow send_destination='*'/><allow receive_sender='*'/></policy></busconfig>");
        return {"--config-file", TestPath("bus.conf"), "--print-address"};
    }

    void SetUp() override
    {
        qputenv("DBUS_SESSION_BUS_ADDRESS", bus.ReadLine());
        service.emplace(ProgramFolderOfBuild() + "/zelk", QStringList{"--ini", example.keyFile, "-SERVICE"});
        ASSERT_TRUE(Eventually([] { return Call("GetVersion") == "0 2 1"; }));
    }

    /// The results without their types, or the error. Texts and numbers are typed by their look.
    static QString Call(const QString& method, const QVariantList& arguments = {}, QStringList command = {})
    {
        command << "dbus-send"
                << "--print-reply=literal"
                << "--reply-timeout=60000"
                << "--dest=Tron.ZELK"
                << "/Tron"
                << "Tron.ZELK." + method;
        for (const QVariant& argument : arguments)
            command << (argument.typeId() == QMetaType::Int ? "int32:" : "string:") + argument.toString();
        QProcess client;
        client.setProcessChannelMode(QProcess::MergedChannels);
        client.start(command.first(), command.mid(1));
        client.waitForFinished(120'000);
        return QString(client.readAll()).remove("int32").simplified();
    }

    static QByteArray BytesIn(const QString& results)
    {
        return QByteArray::fromHex(results.section('[', 1).toLatin1());
    }

    const ExampleFolder example;
    const QString project = example.Path("Demo.pro");
    ChildProcess bus{"dbus-daemon", BusArguments()};
    std::optional<ChildProcess> service;
};

/// The system accepts the connections, and nobody answers.
struct SilentInstrument {
    const TcpPeer instrument;
};

class TronJourneyWithSilentDevice : SilentInstrument, public TronJourney {
protected:
    TronJourneyWithSilentDevice() : TronJourney({"--modbus", QString::number(instrument.Port())})
    {
        QFile::remove(example.Path("Demo.prl")); // so that nothing starts by itself
    }
};

} // namespace

TEST_F(TronJourney, AClientOpensStartsReadsAndStopsAProject)
{
    const auto scan = [&] { return BytesIn(Call("Template", {6, project, 1000})); };
    EXPECT_EQ(Call("CloseAllProjects"), "0");
    EXPECT_EQ(Call("StartProject", {project}), "1");
    EXPECT_EQ(Call("OpenProject", {example.Path("none.pro")}), "1");
    EXPECT_EQ(Call("OpenProject", {project}), "0");
    const std::size_t before = example.Recorded().blocks.size();
    EXPECT_EQ(Call("StartProject", {project.toUpper()}), "0");
    const QByteArray first = scan();
    EXPECT_EQ(first.size(), 8 + 5 * 12);
    EXPECT_TRUE(
        Eventually([&] { return scan().left(8) != first.left(8) && example.Recorded().blocks.size() > before + 2; }));

    EXPECT_EQ(Call("SetChannelText", {project, 1, 2, "0123456789abc"}), "0");
    EXPECT_EQ(Call("GetChannelText", {project, 1, 2, 99}) + Call("GetChannelText", {project, 11, 3, 3}),
              "0 01234567890 Su");
    EXPECT_EQ(Call("SetProjectVariable", {project, "v", "ab", 3, 0}) +
                  Call("SetProjectVariable", {project, "v", "\1\2", 2, 1}),
              "10");
    EXPECT_EQ(Call("GetProjectVariable", {project, "V", 8}), "0 array of bytes [ 01 02 ] 2 1");
    EXPECT_EQ(BytesIn(Call("GetDeviceInfo", {0, 200})).size(), 200);
    EXPECT_EQ(BytesIn(Call("GetComPortSettings", {100, 200})).size(), 0);
    EXPECT_TRUE(QFileInfo(BytesIn(Call("GetDirectories", {261})).constData()).isDir());
    EXPECT_EQ(Call("ProjectCommand", {2, "", 0, "too short"}), "1");
    EXPECT_EQ(Call("ProjectCommand", {2, "", 0, TestPath("saved").leftJustified(300) + "content"}), "0");
    EXPECT_TRUE(Call("StartProject", {1}).contains("InvalidArgs"));

    EXPECT_EQ(Call("StopAllProjects"), "0");
    EXPECT_EQ(BytesIn(Call("Template", {5, project + "\n\n0,0", 4})), QByteArray("\1\0\0\0", 4));
    EXPECT_EQ(scan().left(8), example.Data().left(8));
    EXPECT_EQ(BytesIn(Call("Template", {9, project + "\n77,0,0", 4})), QByteArray("\1\0\0\0", 4));
    EXPECT_EQ(Call("CloseProject", {project}) + Call("GetProjectTime", {project, 0, 8}).left(1), "01");
    EXPECT_EQ(service->Terminate(), 0);
    EXPECT_EQ(example.Recorded().fault, "");
    EXPECT_EQ(ReadTestFile(TestPath("saved")), "content");
}

TEST_F(TronJourneyWithSilentDevice, OthersAreServedWhileAStartWaits)
{
    ASSERT_EQ(Call("OpenProject", {project}), "0");
    std::array<QString, 2> started;
    QElapsedTimer clock;
    clock.start();
    std::array<std::thread, 2> clients;
    for (std::size_t index = 0; index < clients.size(); ++index)
        clients[index] = std::thread([&, index] { started[index] = Call("StartProject", {project}); });
    for (int call = 0; call < 5; ++call) {
        QThread::msleep(200);
        EXPECT_EQ(Call("GetVersion"), "0 2 1");
    }
    EXPECT_EQ(Call("StopProject", {project}), "0");
    for (std::thread& client : clients)
        client.join();
    EXPECT_EQ(started[0] + started[1], "11");
    EXPECT_LT(clock.elapsed(), 4000) << "the device is given up after six seconds";
}

TEST_F(TronJourney, AnotherUserIsRefused)
{
    if (platform::UserName() != "root")
        GTEST_SKIP() << "only root can act as another user";
    EXPECT_THAT(Call("StopAllProjects", {}, {"setpriv", "--reuid=nobody"}).toStdString(),
                testing::HasSubstr("Only the user who runs"));
}

TEST(TronInterface, TheInstalledDescriptionIsTheOneThatIsServed)
{
    const QString installed = ReadTestFile(ProgramFolderOfBuild() + "/../packaging/Tron.ZELK.xml");
    EXPECT_EQ(installed.count("<method "), 36);
    EXPECT_TRUE(installed.contains(TronInterfaceXml()));
}
