#include "engine/devices/config/device_config_file.h"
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
