// A service whose devices do not all answer.

#include "app/engine/engine_services.h"
#include "drivers/modbus/modbus_driver.h"
#include "drivers/mqtt/mqtt_driver.h"
#include "drivers/opc_ua/opc_ua_driver.h"
#include "engine/acquisition/manager/project_list.h"
#include "engine/devices/commands/device_wide_commands.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/file/project_file.h"
#include "engine/project/model/open_projects.h"
#include "engine/settings/program/config_file.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/io/tcp_socket.h"
#include "support/child_process.h"
#include "support/example_folder.h"
#include "support/test_engine.h"

#include <QElapsedTimer>

#include <gtest/gtest.h>

#include <array>

namespace {

constexpr int Projects = 4;

QString ScanScript()
{
    const QString script = TestPath("scan.vbs");
    WriteTestFile(script,
                  QString("CreateObject(\"Scripting.FileSystemObject\").OpenTextFile(\"%1\", 8, True).Write \"x\"")
                      .arg(TestPath("scans.txt"))
                      .toUtf8());
    return script;
}

/// The device of the first one is at that port.
void MakeProjects(const ExampleFolder& example, DeviceType type, int port)
{
    WriteTestFile(example.keyFile, ReadTestFile(example.keyFile) + "#LISTEN:\r\n127.0.0.1\r\n");
    LoadStartupSettings({.arguments = {"--ini", example.keyFile}});
    const EngineServices engine;
    ASSERT_TRUE(LoadBaseConfig() && LoadDeviceConfiguration());
    DeviceInterfaceData& silent = GetDevice(0);
    SetDeviceIdentity(silent, {type, 1});
    if (type == DeviceType::MQTT) {
        MQTTDeviceSettings& settings = MQTTDriver::SettingsOf(silent);
        settings.access.brokerUrl = QString("tcp://127.0.0.1:%1").arg(port);
        settings.readChannels.push_back({.name = "1", .topic = "t"});
    } else if (type == DeviceType::OPCUA) {
        OPCUADeviceInfo& settings = OpcUADriver::SettingsOf(silent);
        settings.access.serverUrl = QString("opc.tcp://127.0.0.1:%1").arg(port);
        settings.readChannels.push_back({.name = "1", .nodeId = {1, QString("v1")}});
    } else {
        silent.interfaceType = InterfaceType::ETHERNET;
        silent.netAddress = "127.0.0.1";
        silent.address = port;
        ModbusDriver::SettingsOf(silent).readList.push_back({.address = 400001});
    }
    UpdateAllDevices();
    ASSERT_TRUE(SaveCfgFile());

    ProjectList list{.entries = {}, .file = example.Path("Demo.prl")};
    for (int device = 0; device < Projects; ++device) {
        const std::shared_ptr<CProject> project = MakeDeviceProject(device, QString("Plant%1").arg(device));
        if (device == 1)
            project->settings.automation.scripts[ScriptEvent::EachScan] = {.enabled = true, .file = ScanScript()};
        ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
        list.entries.push_back({project->files.path});
        DropProjectDocument(*project);
    }
    ASSERT_TRUE(list.Save());
}

/// Within two seconds.
bool IsPageServed(int port)
{
    using namespace std::chrono_literals;
    platform::TcpSocket browser;
    browser.Create();
    browser.BeginConnect("127.0.0.1", port);
    std::array<std::uint8_t, 5> reply;
    return browser.WaitConnected(1s) == platform::ConnectProgress::Connected &&
           browser.Write("GET / HTTP/1.0\r\n\r\n", 1s) && browser.Read(reply, 2s) == reply.size();
}

class SilentNeighbour : public testing::TestWithParam<DeviceType> {};

} // namespace

TEST_P(SilentNeighbour, KeepsNobodyFromMeasuringOrFromBeingServed)
{
    // The system accepts the connections, and nobody answers.
    const TcpPeer silent;
    const int webPort = FreePort();
    const ExampleFolder example("0.1", {"--devices", QString::number(Projects), "--web", QString::number(webPort)});
    ASSERT_NO_FATAL_FAILURE(MakeProjects(example, GetParam(), silent.Port()));

    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return IsPageServed(webPort); }));
    QElapsedTimer sinceStart;
    sinceStart.start();
    const auto isRecorded = [](int device) {
        return !ReadTestFile(TestPath(QString("Plant%1.dat").arg(device))).isEmpty();
    };
    EXPECT_TRUE(Eventually([&] { return isRecorded(1) && isRecorded(2) && isRecorded(3); }));
    EXPECT_LT(sinceStart.elapsed(), 5000);
    QElapsedTimer sinceScript;
    sinceScript.start();
    for (qsizetype scripts = 0; sinceStart.elapsed() < 12'000; QThread::msleep(50)) {
        EXPECT_TRUE(IsPageServed(webPort));
        const qsizetype now = ReadTestFile(TestPath("scans.txt")).size();
        if (std::exchange(scripts, now) < now)
            sinceScript.restart();
        ASSERT_LT(sinceScript.elapsed(), 2500) << "a script runs each second";
    }
    EXPECT_FALSE(isRecorded(0));
    EXPECT_EQ(service.Terminate(), 0);
}

TEST(SilentPrintServer, IsNotAskedByAServiceThatPrintsNothing)
{
    platform::TcpListener silent;
    ASSERT_TRUE(silent.Listen("127.0.0.1", 0));
    const int webPort = FreePort();
    const ExampleFolder example("0.1", {"--web", QString::number(webPort)});
    ChildProcess service("/usr/bin/env", {QString("CUPS_SERVER=127.0.0.1:%1").arg(silent.Port()),
                                          ProgramFolderOfBuild() + "/zelk", "--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return IsPageServed(webPort); }));
    EXPECT_FALSE(silent.Accept(std::chrono::seconds(5)));
    EXPECT_EQ(service.Terminate(), 0);
}

TEST(EndlessScript, KeepsNobodyFromThePagesOfAService)
{
    const int webPort = FreePort();
    WriteTestFile(TestPath("endless.vbs"), "Do\nLoop");
    const ExampleFolder example("0.1", {"--web", QString::number(webPort), "--scan-script", TestPath("endless.vbs")});
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return !example.Data().isEmpty(); }));
    QThread::msleep(1500);
    for (int look = 0; look < 5; ++look)
        EXPECT_TRUE(IsPageServed(webPort));
}

INSTANTIATE_TEST_SUITE_P(Kinds, SilentNeighbour,
                         testing::Values(DeviceType::MQTT, DeviceType::OPCUA, DeviceType::MODBUS));
