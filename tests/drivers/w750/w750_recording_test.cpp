// A QORN controller under the whole engine. It records by itself, in files on its FTP server.

#include "common/time/clock.h"
#include "drivers/kit/downloads/gap_downloader.h"
#include "drivers/w750/w750_driver.h"
#include "drivers/w750/w750_layout.h"
#include "engine/devices/commands/command_processor.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/table/device_types.h"
#include "engine/ftp/texts.h"
#include "engine/project/dataops/gaps/manual_gap_filling.h"
#include "engine/project/model/state/gap_state.h"
#include "engine/settings/startup/startup_settings.h"
#include "platform/io/fixed_ports.h"
#include "support/data_file_decoder.h"
#include "support/ftp_server.h"
#include "support/peers.h"
#include "support/recorder_files.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/w750_unit.h"

#include <gmock/gmock.h>

namespace {

class W750Recording : public testing::Test {
protected:
    /// The clock leaps while a reply is awaited.
    static constexpr double LongTimeout = 1e5;

    W750Recording()
    {
        unit.StartQorn(W750Unit::PlainCommands, [](const QByteArray&) {
            // Version 2.2 with a 467.
            return QByteArray::fromHex("00514f524e16010101000000d301") + QByteArray(20, '\0');
        });
        unit.SetModules(881, {467});
        unit.SetInputs(0, {0x7FFF, 0x7FFF});
        device.netAddress = "127.0.0.1";
        device.interfaceType = InterfaceType::ETHERNET;
        device.timeout = LongTimeout;
        InitNetworkDevice(index);
        settings.controllerCode = 881;
        settings.modules = {{.identifier = 467}};
        settings.ftpPort = ftp.Port();
        BuildModuleLayout(settings);
        SendDeviceCommand(DEV_CMD_GET_CHANNEL_NAMES, index);
    }

    FtpServer ftp{"admin", "pmrx"};
    W750Unit unit;
    platform::MovedPort moved{502, unit.server->Port()};
    TestEngine engine;
    ScriptedPrompts user;
    const int index = engine.devices.Add(DeviceType::W750);
    DeviceInterfaceData& device = GetDevice(index);
    W750DeviceInfo& settings = W750Driver::SettingsOf(device);
};

TEST_F(W750Recording, TheGapOfALostConnectionIsFilledFromTheControllersFiles)
{
    const QString folder = FtpServer::Root() + R"(/S:\DATADIR)";
    ASSERT_TRUE(QDir().mkpath(folder));
    WriteTestFile(folder + "/DATA20240701_095959", WagoFile(20, "0030DE0102AB"));
    WriteTestFile(folder + "/DATA20240701_120000", "not fetched");

    // The system empties its own folder for temporary files when the computer starts.
    ChangeStartupSettings([](StartupSettings& startup) { startup.temporaryFolder = TestPath("TEMP/"); });
    QDir().mkdir(TestPath("TEMP"));
    engine.clock.Set(2024, 7, 1, 9, 59, 50);
    const auto project = engine.MakeProject(index);
    project->settings.format = {.saveMode = SaveMode::FixedBlocks, .blockCrc = true};
    bool isServed = true;
    const auto runUntil = [&](const std::function<bool()>& condition) {
        return Eventually([&] {
            // The clock stands while the controller is being asked.
            engine.clock.Advance(isServed && device.pollStart ? 0 : 0.25);
            engine.Pass();
            // In place of the download thread, for which the clock would not stand still.
            GapDownloader& gaps = *GapDownloader::Of(device.type);
            gaps.Stop();
            if (!device.pollStart)
                gaps.RunPass();
            return condition();
        });
    };
    const auto scans = [&](int count) {
        return [&, end = project->run.scanCount + count] { return project->run.scanCount >= end; };
    };
    ASSERT_EQ(engine.Start(*project), StartResult::Started) << user.shown.join('\n').toStdString();
    ASSERT_TRUE(runUntil(scans(3)));
    unit.server->Stop();
    isServed = false;
    SetDeviceTimeout(index, 1);
    ASSERT_TRUE(runUntil(scans(20)));
    unit.server->Start();
    isServed = true;
    SetDeviceTimeout(index, LongTimeout);

    const auto hasRecorded = [](float value) {
        const DecodedFile file = DataFileDecoder({.channels = 2}).Decode(ReadTestFile(TestPath("Plant.dat")));
        return std::ranges::any_of(file.blocks, [value](const DecodedBlock& block) {
            return block.values[0] == DecodedValue{0, value};
        });
    };
    QString waiting;
    EXPECT_TRUE(runUntil([&] {
        for (const GapProjectInfo& gap : project->gaps.announced)
            waiting = gap.path;
        return hasRecorded(12) && !device.pollStart;
    }));
    EXPECT_TRUE(waiting.startsWith(TestPath("TEMP/"))) << waiting.toStdString();
    engine.Stop(*project);
    EXPECT_TRUE(hasRecorded(4));
}

TEST_F(W750Recording, AGapThatNobodyWillFillIsNotSaidToBeInProgress)
{
    const auto project = engine.MakeProject(index);
    const TimeRange gap{GetLocalTimeSeconds() - 60, GetLocalTimeSeconds() - 30};
    settings.isQorn = false; // It has no files.
    EXPECT_FALSE(RequestGapDownload(*project, {index}, gap));
    settings.isQorn = true;
    EXPECT_TRUE(RequestGapDownload(*project, {index}, gap));
    GapDownloader::Of(device.type)->Stop();
}

TEST_F(W750Recording, AWrongLoginIsSaidWhenTheUserWantsTheFiles)
{
    settings.loginPassword = "wrong";
    DeviceCommandBlock block(DEV_CMD_DOWNLOAD, index);
    ProcessDeviceCommand(nullptr, block);
    EXPECT_THAT(user.shown, testing::ElementsAre(LoadResourceText(text::CheckFtpLogin)));
}

} // namespace
