#include "engine/devices/config/setup_file.h"

#include "common/files/files.h"
#include "engine/devices/table/device_types.h"
#include "support/scripted_prompts.h"
#include "support/test_devices.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

class SetupFiles : public testing::Test {
protected:
    ScriptedPrompts user;
    TestDevices devices;
    const QString path = TestPath("read.tmp");
};

TEST_F(SetupFiles, TheHeaderCarriesTheTypeAndTheLocalText)
{
    File file(path, OpenMode::WriteRead);
    ASSERT_TRUE(WriteDeviceSetupHeader(file, DeviceType::DX100, "1,2") && file.Write("SR01") && file.Seek(0));
    const QByteArray content = ReadTestFile(path);
    EXPECT_EQ(content, "ZELK Setup file\nDevice:\nDX100\n#LOCAL:\r\n1,2\r\nsetup data:\nSR01");
    QByteArray local;
    EXPECT_EQ(ReadDeviceSetupHeader(file, DeviceType::DX100, &local), DEV_STATUS_CONTINUE);
    EXPECT_EQ(local, "1,2\r\n");
    EXPECT_EQ(file.ReadAll(), "SR01");
    EXPECT_EQ(FindDeviceSetupData(content)->toByteArray(), "SR01");
}

TEST_F(SetupFiles, OnlyAFileOfTheTypeOrWithoutHeaderPasses)
{
    EXPECT_FALSE(CheckDeviceSetupFile(path, DeviceType::DX100));
    EXPECT_EQ(std::exchange(user.shown, {}), QStringList("No such file or directory\n" + path));
    const std::pair<QByteArray, bool> cases[] = {
        {"SR01\r\n", true},
        {"ZELK Setup file\nDevice:\ndx100\nsetup data:\n", true},
        {"ZELK Setup file\nDevice:\nDX200\nsetup data:\n", false},
        {"ZELK Setup file\nDevice:\nDX100\n" + QByteArray(500, 'x') + "\nsetup data:\n", false},
        {"ZELK Setup file", false}};
    for (const auto& [content, passes] : cases) {
        WriteTestFile(path, content);
        EXPECT_EQ(CheckDeviceSetupFile(path, DeviceType::DX100), passes) << content.toStdString();
    }
    EXPECT_EQ(user.shown, QStringList(3, "This file is not a DX100 setup!"));
}

TEST_F(SetupFiles, AReceivedSetupGoesToTheLockedFileOrTheChosenOne)
{
    WriteTestFile(path, "xxSETUP");
    DeviceInterfaceData& device = GetDevice(devices.Add(DeviceType::DR231));
    const auto store = [this](const SetupStoreOptions& options) {
        DeviceCommandBlock block(DEV_CMD_SETUP_EXPORT, 0);
        AskDeviceSetupFileName(block, path, options);
        return block;
    };
    device.lockedSetup = TestPath("locked.D31");
    EXPECT_EQ(ReadTestFile(store({.offset = 2}).fileName), "SETUP");
    EXPECT_EQ(store({.choose = true}).status, DEV_STATUS_CANCELLED);
    EXPECT_EQ(user.filePrompts.at(0).pattern, "*.D31");

    device.lockedSetup = TestPath("no/such/folder.D31");
    EXPECT_EQ(store({}).status, DEV_STATUS_EXCEPTION);
    EXPECT_THAT(user.shown, ElementsAre("Setup has been received and saved", "Operation failed!"));

    user.files = {{path}};
    EXPECT_EQ(GetDeviceFileFilter(0, SetupPurpose::Lock), path);
    EXPECT_EQ(user.filePrompts.at(1).pattern, "*.rst");
    EXPECT_EQ(user.filePrompts.at(1).defaultExtension, "D31");
}

} // namespace
