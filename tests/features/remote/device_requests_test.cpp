#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/hooks/remote_scripts.h"
#include "engine/project/scan/scan_devices.h"
#include "engine/settings/startup/program_paths.h"
#include "features/remote/server/zserv_module.h"
#include "features/remote/server/zserv_request.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

TEST(RemoteDevices, AnIdleProjectFindsItsDeviceWhereTheDesktopHasMovedIt)
{
    TestEngine engine;
    engine.devices.AddSimulated();
    const auto project = engine.MakeProject(engine.devices.AddSimulated());
    InitScanDevices(*project);
    ASSERT_TRUE(SaveCfgFile());
    const QString path = GetProgramPath(ProgramPath::DeviceConfiguration);
    QByteArray configuration = ReadTestFile(path);
    const qsizetype first = configuration.indexOf("\nDEVICE:");
    configuration.remove(first, configuration.indexOf("\nDEVICE:", first + 1) - first);
    WriteTestFile(path, configuration);

    ZServModule server;
    ZServRequest request{server, std::make_shared<ZServConnectionInfo>(1, true), {}, {}};
    TheRequestTable().Find(static_cast<std::uint32_t>(ZSERV_MSG_DEVICE_CONFIG_CHANGED))->handle(request);
    ASSERT_EQ(DeviceCount(), 1);
    EXPECT_EQ(project->scanDevices.front().deviceIndex, 0);
    EXPECT_EQ(project->channels[0].run.deviceIndex, 0);
}

TEST(RemoteDevices, AScriptOfTheDesktopSetsUpTheInstrumentThatTheServiceMeasuresWith)
{
    TestEngine engine;
    ScriptedDevice& device = engine.devices.AddScripted();
    QString seen;
    device.On(DEV_CMD_DEVICE_CONFIGURATION, [&seen](const DriverCall& call) {
        seen = call.block.text + QString::number(call.block.parameter);
        return DEV_STATUS_CONTINUE;
    });
    ZServModule server;
    ZServRequest request{
        server, std::make_shared<ZServConnectionInfo>(1, true), {.p5 = device.Index(), .p6 = 7}, "101,2,0,0\n"};
    TheRequestTable().Find(static_cast<std::uint32_t>(ConfigureDeviceMessage))->handle(request);
    EXPECT_EQ(seen, "101,2,0,0\n7");
}

TEST(RemoteDevices, AGapThatNoDeviceOfTheServiceFillsIsNotSaidToBeInProgress)
{
    TestEngine engine;
    ScriptedDevice& device = engine.devices.AddScripted();
    ZServModule server;
    ZServRequest request{server, std::make_shared<ZServConnectionInfo>(1, true), {}, "1000,2000\n0\n"};
    const auto handle = TheRequestTable().Find(static_cast<std::uint32_t>(ZSERV_MSG_FILL_GAPS))->handle;
    device.Answer(DEV_CMD_FILL_GAP, NotHandled);
    EXPECT_THROW(handle(request), BadPayload);
    device.Answer(DEV_CMD_FILL_GAP, DEV_STATUS_CONTINUE);
    EXPECT_NO_THROW(handle(request));
}
