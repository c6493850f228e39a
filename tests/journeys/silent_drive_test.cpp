// The server of a network drive goes off: whatever uses that drive is reported, and all others record on.

#include "drivers/file_import/file_driver.h"
#include "engine/acquisition/manager/project_list.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/project/file/file_names.h"
#include "engine/project/file/project_file.h"
#include "engine/project/lifecycle/project_lifecycle.h"
#include "engine/project/model/project.h"
#include "support/child_process.h"
#include "support/example_folder.h"
#include "support/saved_at_once.h"
#include "support/test_engine.h"

#include <QDir>
#include <QElapsedTimer>

#include <gmock/gmock.h>

#include <csignal>

#include <sys/mount.h>

namespace {

/// A folder reached through another process, which can be stopped like a server.
class Drive {
public:
    explicit Drive(const QString& folder) : m_folder(folder)
    {
        QDir().mkpath(folder);
        QDir().mkpath(folder + ".server");
        m_server = std::make_unique<ChildProcess>("bindfs", QStringList{"-f", folder + ".server", folder});
    }
    Drive(const Drive&) = delete;
    Drive& operator=(const Drive&) = delete;
    ~Drive()
    {
        m_server->Kill();
        umount2(m_folder.toLocal8Bit(), MNT_DETACH);
    }

    bool IsMounted()
    {
        return Eventually([this] {
                   return ReadTestFile("/proc/self/mounts").contains(m_folder.toLocal8Bit() + " fuse") ||
                          m_server->Process().state() != QProcess::Running;
               }) &&
               m_server->Process().state() == QProcess::Running;
    }
    void Signal(int signal) { ::kill(static_cast<pid_t>(m_server->Process().processId()), signal); }
    /// Past the drive.
    QByteArray Content(const QString& name) const { return ReadTestFile(m_folder + ".server/" + name); }

private:
    QString m_folder;
    std::unique_ptr<ChildProcess> m_server;
};

class SilentDriveOfAService : public testing::Test {
protected:
    /// As the example's, under another name.
    void AddProject(const QString& path, const std::function<void(CProject&)>& change)
    {
        const auto project = CreateProject(OpenKind::Hidden);
        ASSERT_EQ(OpenProject(*project, example.Path("Demo.pro"), {.flags = ProjectOpenFlag::Quiet}),
                  ProjectOpenResult::Opened);
        project->settings.guid = QUuid::createUuid();
        SetProjectPath(*project, path);
        change(*project);
        ASSERT_EQ(SaveProjectFile(*project), SaveResult::Saved);
        ProjectList list;
        ASSERT_TRUE(list.Load(example.Path("Demo.prl")));
        list.entries.insert(list.entries.begin(), {path});
        ASSERT_TRUE(list.Save());
    }
    DecodedFile Recorded(const QString& name) const
    {
        return DataFileDecoder({.channels = ExampleFolder::Channels}).Decode(ReadTestFile(example.Path(name)));
    }

    const ExampleFolder example{"0.1"};
};

TEST_F(SilentDriveOfAService, CostsNoOtherFileAScanAndDelaysNoStop)
{
    const QString folder = example.Path("drive");
    Drive drive(folder);
    if (!drive.IsMounted())
        GTEST_SKIP() << "needs the right to mount";
    ASSERT_NO_FATAL_FAILURE(SaveEachScanAtOnce(example.Path("Demo.pro")));
    AddProject(example.Path("Copied.pro"), [&](CProject& project) { project.settings.secondCopy = {true, folder}; });
    AddProject(example.Path("Exported.pro"), [&](CProject& project) {
        project.settings.automation.flags.Set(AUTOMATION_EXPORT_EACH_SCAN);
        project.settings.automation.autoExport.useFixedFile = true;
        project.settings.automation.autoExport.file = folder + "/Export.csv";
        for (Channel& channel : project.channels)
            channel.settings.display.Set(DisplayFlag::Export);
    });
    AddProject(folder + "/Remote.pro", [](CProject&) {});
    TestDevices devices;
    devices.AddSimulated();
    const int files = devices.Add(DeviceType::FILEDRV);
    FileDriverSettings& import = FileDriver::SettingsOf(GetDevice(files));
    import.searchPaths = {{ folder + "/in" }};
    import.sources = {{ "oven", 1 }};
    QDir().mkpath(folder + "/in");
    ASSERT_TRUE(SaveCfgFile(example.Path("program.cfg")));
    AddProject(example.Path("Imported.pro"), [&](CProject& project) { AddDeviceChannels(project, files); });

    const QStringList healthy = {"Demo.dat", "Copied.dat", "Exported.dat"};
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    for (const char* name : {"Copied.dat", "Export.csv", "Remote.dat"})
        ASSERT_TRUE(Eventually([&] { return !drive.Content(name).isEmpty(); })) << name;
    drive.Signal(SIGSTOP);
    QElapsedTimer timer;
    timer.start();
    for (const char* name : {"Copied.dat", "Export.csv", "Remote.pro", "drive/in"})
        EXPECT_TRUE(Eventually([&] { return ReadTestFile(example.Path("#devmsg.bin")).contains(name); })) << name;
    for (int round = 0; round < 2; ++round) {
        for (const QString& name : healthy) {
            const qsizetype size = ReadTestFile(example.Path(name)).size();
            EXPECT_TRUE(Eventually([&] { return ReadTestFile(example.Path(name)).size() > size; }))
                << name.toStdString();
        }
    }
    EXPECT_LT(timer.elapsed(), 60'000);
    const QByteArray process = QByteArray::number(service.Process().processId());
    ::kill(process.toInt(), SIGTERM);
    timer.restart();
    // The system may keep the thread that is left behind until the drive answers, and with it the rest of the process.
    EXPECT_TRUE(Eventually([&] {
        const QByteArray status = ReadTestFile("/proc/" + process + "/status");
        return status.isEmpty() || status.contains("\nState:\tZ");
    }));
    EXPECT_LT(timer.elapsed(), 25'000);
    drive.Signal(SIGCONT);
    EXPECT_EQ(service.Terminate(), 0);
    for (const QString& name : healthy) {
        const DecodedFile file = Recorded(name);
        EXPECT_EQ(file.fault, "");
        constexpr double LongestGap = 0.35;
        for (std::size_t block = 1; block < file.blocks.size(); ++block)
            EXPECT_LT(file.blocks[block].time - file.blocks[block - 1].time, LongestGap) << name.toStdString();
    }
}

TEST_F(SilentDriveOfAService, KeepsOnlyItsOwnProjectFromStarting)
{
    const QString folder = TestPath("drive");
    Drive drive(folder);
    if (!drive.IsMounted())
        GTEST_SKIP() << "needs the right to mount";
    AddProject(folder + "/Remote.pro", [](CProject&) {});
    drive.Signal(SIGSTOP);
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    EXPECT_TRUE(Eventually([&] { return !example.Data().isEmpty(); }));
    EXPECT_TRUE(Eventually([&] { return ReadTestFile(example.Path("#devmsg.bin")).contains("Remote.pro"); }));

    drive.Signal(SIGCONT);
    EXPECT_TRUE(Eventually([&] { return !drive.Content("Remote.dat").isEmpty(); })) << "a look each minute";
    EXPECT_EQ(service.Terminate(), 0);
}

TEST_F(SilentDriveOfAService, DelaysNoStopWhileItsProjectWaitsForADevice)
{
    const QString folder = TestPath("drive"), path = folder + "/Remote.pro";
    Drive drive(folder);
    if (!drive.IsMounted())
        GTEST_SKIP() << "needs the right to mount";
    TestDevices devices;
    devices.AddSimulated();
    const int away = devices.Add(DeviceType::MODBUS);
    GetDevice(away).interfaceType = InterfaceType::ETHERNET;
    GetDevice(away).netAddress = TcpPeer::Address;
    GetDevice(away).address = FreePort();
    ASSERT_TRUE(SaveCfgFile(example.Path("program.cfg")));
    AddProject(path, [&](CProject& project) { AddDeviceChannels(project, away); });
    WriteTestFile(example.Path("#autostart.inf"), path.toLatin1() + "\r\n1,0,0,0\r\n");
    WriteTestFile(example.keyFile, ReadTestFile(example.keyFile) + "#AUTOSTARTDELAY:\n1\n");
    ChildProcess service(ProgramFolderOfBuild() + "/zelk", {"--ini", example.keyFile, "-SERVICE"});
    ASSERT_TRUE(Eventually([&] { return ReadTestFile(example.Path("#devmsg.bin")).contains("Remote.pro"); }));
    ASSERT_TRUE(Eventually([&] { return !example.Data().isEmpty(); }));
    drive.Signal(SIGSTOP);
    QElapsedTimer timer;
    timer.start();
    EXPECT_EQ(service.Terminate(), 0);
    EXPECT_LT(timer.elapsed(), 5'000);
}

} // namespace
