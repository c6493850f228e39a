#include "engine/devices/config/device_files.h"

#include "common/log/log.h"
#include "common/system/program_folders.h"
#include "engine/devices/table/device_table.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"

#include <QFile>

#include <gmock/gmock.h>

TEST(DeviceFiles, RepliesAreDumpedOnlyWhileTracedAndNeverBeyondTheBuffer)
{
    SetProgramFolders({.logging = TestFolder()});
    GetDevice(0).name = "DX1000-1";
    GetDevice(0).scanBuffer = {'a', 'b', 'c'};
    DumpDeviceBufferToFile(0, 2);
    EXPECT_FALSE(QFile::exists(TestPath("DX1000-1.bin")));
    SetTraceLevel(TraceLevelBuffered);
    DumpDeviceBufferToFile(0, 100);
    EXPECT_EQ(ReadTestFile(TestPath("DX1000-1.bin")), "abc");
}

TEST(DeviceFiles, ALockedSetupIsTakenWithoutAskingUnlessItIsGone)
{
    ScriptedPrompts prompts;
    prompts.files = {{"chosen"}, {"not asked"}};
    EXPECT_EQ(SelectDeviceSetupFile(0, {}), "chosen");
    const QString locked = GetDevice(0).lockedSetup = TestPath("locked.pdl");
    EXPECT_EQ(SelectDeviceSetupFile(0, {}), "");
    EXPECT_THAT(prompts.shown, testing::ElementsAre("File not found:\n" + locked));
    WriteTestFile(locked, "SC1");
    EXPECT_EQ(SelectDeviceSetupFile(0, {}), locked);
}
