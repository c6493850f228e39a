#include "engine/settings/startup/last_settings.h"

#include "common/files/crc_trailer.h"
#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace {

const QByteArray Sample =
    "#ZELK LASTSETTINGS\r\n\002SETTINGS:\n1,1,3,0,1,6,7,8,9,2,0,0,0,0,0,0,0\r\n\002LASTLOGINNAME:\nann\r\n"
    "\002CFGPRINT:\n2\r\n1\n200\n\002SORTMODE:\n1,2,3,4,5,6,7,8,-1,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n"
    "-ISPLAYMODE:\n1,2,0,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n\002STATISTIC:\n1,2,3,4,5,6,0,0,0,0,0,0,0,0,0,0,0,0,0,0\r\n"
    "*OV:\n7,13,10,20,30,40,0,0,0,0,0\n" +
    QByteArray("-1,-1,0,0\r\n").repeated(12) +
    "55,66,0,0\r\n"
    "\002SCREEN:\n2,3,-4,5,600,700,0,0,0,0,0,0\r\n\002TOOLBARS:\n8192,0,0,0\n\002PCWINDOW:\n1,2,3,4\r\n"
    "-MWINDOW:\n5,6,7,8\r\n\002LLP:\n/p/Line.pro\r\n\002LSP:\n4\r\n";

class LastSettingsFile : public testing::Test {
protected:
    void SetUp() override
    {
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
    }

    void Load(const QByteArray& text)
    {
        WriteTestFile(path, text + MakeCrcTrailer(text));
        LoadLastSettings();
    }

    const QString path = TestPath("#lastsettings.inf");
};

TEST_F(LastSettingsFile, IsReadAndWrittenByteForByte)
{
    Load(Sample);
    const auto last = LastSettings();
    EXPECT_TRUE(last->smartQuitRestart && !last->smartQuit && last->processWindowHidden);
    EXPECT_EQ(last->language, 2);
    EXPECT_EQ(last->sortModes.deviceManager, 8);
    EXPECT_EQ(last->onlineAlarmWindow.parts[12].second, 66);
    EXPECT_EQ(last->mainWindow.showState, WindowShowState::Maximized);

    ChangeLastSettings([](LastSettingsInfo& settings) { settings.smartQuit = true; });
    WriteTestFile(path, "");
    SaveLastSettings();
    EXPECT_EQ(ReadTestFile(path), Sample + MakeCrcTrailer(Sample));
}

TEST_F(LastSettingsFile, BadContentDoesNoHarm)
{
    WriteTestFile(path, Sample);
    LoadLastSettings();
    EXPECT_TRUE(*LastSettings() == LastSettingsInfo()) << "the trailer is required";

    Load("\n*OV:\n1,500\n" + QByteArray("9,9\n").repeated(500) +
         "\002LLP:\np\n\002SORTMODE:\n0,0,0,0,0,0,0,0,0\n\002CFGPRINT:\n2000000000\n1\n");
    EXPECT_EQ(LastSettings()->lastProject, "p");
    EXPECT_EQ(LastSettings()->onlineAlarmWindow.sortMode, 1);
    EXPECT_EQ(LastSettings()->configurationPrintSelections.size(), 1u);
}

TEST_F(LastSettingsFile, TheServiceNeitherRestoresNorWrites)
{
    SetServiceMode(true);
    Load(Sample);
    EXPECT_FALSE(LastSettings()->smartQuitRestart);
    SaveLastSettings();
    EXPECT_EQ(ReadTestFile(path), Sample + MakeCrcTrailer(Sample));
}

} // namespace
