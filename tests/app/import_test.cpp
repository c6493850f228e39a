#include "drivers/file_import/file_driver.h"
#include "drivers/file_import/ui/dialog_file_drv.h"
#include "engine/acquisition/engine/scan_rules.h"
#include "engine/acquisition/manager/da_manager.h"
#include "engine/project/model/state/recorded_data.h"
#include "features/device_manager/ui/device_manager.h"
#include "features/device_manager/ui/dm_view.h"
#include "platform/file_system.h"
#include "support/data_file_decoder.h"
#include "support/scripted_prompts.h"
#include "support/test_devices.h"
#include "support/test_engine.h"
#include "support/test_folder.h"
#include "support/ui/device_catalogue_driver.h"
#include "support/ui/list_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"
#include "workbench/project/dialog_import_ascii.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;
using Ascii = DialogImportAscii;
using Files = DialogFileDRV;

namespace {

class ImportCommands : public testing::Test {
protected:
    static std::vector<DecodedBlock> Recorded(const QString& name, int channels)
    {
        return DataFileDecoder({.channels = channels}).Decode(ReadTestFile(TestPath(name))).blocks;
    }

    static int AddFromCatalogue()
    {
        EXPECT_TRUE(RunCommand(Cmd::DeviceConfiguration));
        EXPECT_TRUE(TheCommandRegistry().Execute(DeviceCmd::Add, &FindOpenView<DMView>()->Commands()));
        return DeviceCount() - 1;
    }

    RunningProgram program;
    DialogDriver dialogs;
    ScriptedPrompts user;
};

TEST_F(ImportCommands, AnAsciiFileIsImportedThroughItsDialogAndOpened)
{
    WriteTestFile(TestPath("log.txt"), "Logger 7\n2024-12-24 10:00:00\t1,5\t20\n2024-12-24 10:00:02\t2,5\t21\n");
    user.answers = {REQ_YES};
    user.files = {{TestPath("log.txt")}, {TestPath("Log.pro")}};
    dialogs.OnDialog([](QWidget& dialog) {
        EXPECT_FALSE(Control(dialog, Ascii::IdSampleRate).isEnabled());
        Type(dialog, Ascii::IdHeaderLines, "1");
        Choose(dialog, Ascii::IdDecimalChar, ",");
        Choose(dialog, Ascii::IdFirstFieldKind, "Year4");
        Choose(dialog, Ascii::IdFirstFieldKind + 2, "Day");
        Type(dialog, Ascii::IdDelimiter, "0");
        Click(dialog, IdOk);
        Type(dialog, Ascii::IdDelimiter, "9");
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(RunCommand(Cmd::ImportAscii));
    EXPECT_THAT(user.shown, ElementsAre("Import mode?", "Please enter an integer between 1 and 255."));
    ASSERT_TRUE(FindLoadedProject(TestPath("Log.pro")));
    EXPECT_EQ(FindLoadedProject(TestPath("Log.pro"))->recorded.blockCount, 2);
    const std::vector<DecodedBlock> blocks = Recorded("Log.dat", 2);
    ASSERT_EQ(blocks.size(), 2u);
    EXPECT_EQ(blocks[1].time, 1735052402);
    EXPECT_THAT(blocks[1].values, ElementsAre(DecodedValue{0, 2.5f}, DecodedValue{0, 21}));

    user.answers = {REQ_YES};
    user.files = {{TestPath("log.txt")}, {TestPath("Second.pro")}};
    dialogs.OnDialog([](QWidget& dialog) {
        EXPECT_EQ(TextOf(dialog, Ascii::IdDelimiter), "9");
        Type(dialog, Ascii::IdHeaderLines, "3");
        Click(dialog, IdOk);
    });
    ASSERT_TRUE(RunCommand(Cmd::ImportAscii));
    EXPECT_EQ(user.shown.last(), "Cannot find any channel to import with the current format!");
}

TEST_F(ImportCommands, ADeviceFileIsOpenedOrRefused)
{
    WriteTestFile(TestPath("a.csv"),
                  "Header:\nMesswert-Protokollierung;Seriennummer:7\n\nT;a;b\nData:\n24.12.2024 10:00:01;1;2\n");
    user.answers = {REQ_YES, REQ_YES};
    user.files = {{TestPath("a.csv")}, {TestPath("A.pro")}, {TestPath("b.gev")}, {TestPath("B.pro")}};
    ASSERT_TRUE(RunCommand(Cmd::ImportDeviceFormat));
    EXPECT_TRUE(FindLoadedProject(TestPath("A.pro")));
    ASSERT_TRUE(RunCommand(Cmd::ImportDeviceFormat));
    ASSERT_EQ(user.shown.size(), 4);
    EXPECT_TRUE(user.shown[2].startsWith("GX/GP runtime DLL"));
    EXPECT_EQ(user.shown[3], "Operation failed!");
}

TEST_F(ImportCommands, AFileDeviceFromTheCatalogueRecordsADroppedFile)
{
    WriteTestFile(TestPath("in/oven.csv"), "24.12.24 10:00:00 1,2\n");
    platform::SetFileModifiedTime(TestPath("in/oven.csv"), 0);
    user.files = {{TestPath("in")}};
    dialogs.OnDialog(PickModel("FILEDRV"))
        .OnDialog([](QWidget& dialog) {
            EXPECT_FALSE(Control(dialog, Files::IdRemovePaths).isEnabled());
            Click(dialog, Files::IdAddPath);
            ClickCellAt(Control<XListCtrl>(dialog, Files::IdSearchList), 0, 1, true);
            Click(dialog, Files::IdAscii);
            Click(dialog, Files::IdImportSettings);
            auto& sources = Control<XListCtrl>(dialog, Files::IdSourceList);
            Click(dialog, Files::IdAddSource);
            Click(dialog, Files::IdAddSource);
            TypeIntoCell(sources, 1, 1, "oven");
            TypeIntoCell(sources, 1, 2, "2 of them");
            sources.SetCellCheck(0, 0, 1);
            Click(dialog, Files::IdRemoveSources);
            Click(dialog, IdOk);
        })
        .OnDialog([](QWidget& dialog) {
            Type(dialog, Ascii::IdDelimiter, "44");
            Click(dialog, IdOk);
        });
    const int index = AddFromCatalogue();
    ASSERT_THAT(GetDevice(index).channelNames, ElementsAre("1", "2"));

    const auto project = MakeDeviceProject(index, "Files");
    ASSERT_EQ(StartTestProject(*project), StartResult::Started);
    dialogs.OnDialog([](QWidget& dialog) {
        for (const int id : {Files::IdTrigger, Files::IdSearchList, Files::IdAscii, Files::IdRemoveSources})
            EXPECT_FALSE(Control(dialog, id).isEnabled());
        EXPECT_TRUE(Control(dialog, Files::IdActive).isEnabled());
        Click(dialog, IdOk);
    });
    EXPECT_EQ(Files(index).DoModal(), IdOk);
    ASSERT_TRUE(QTest::qWaitFor(
        [&] { return project->run.scanCount == 1 && GetDevice(index).engineRunMark == PollState::Calling; }, 30'000));

    EXPECT_FALSE(IsScanUnderWay(*project)) << "a scan that waits for a file must not hold the stop up";
    TheDAManager().RemoveProject(*project);
    const std::vector<DecodedBlock> blocks = Recorded("Files.dat", 2);
    ASSERT_EQ(blocks.size(), 1u);
    EXPECT_THAT(blocks[0].values, ElementsAre(DecodedValue{0, 1}, DecodedValue{0, 2}));
    EXPECT_FALSE(QFile::exists(TestPath("in/oven.csv")));
}

TEST_F(ImportCommands, AnORRecorderComesFromTheCatalogueWithItsDigitalInputs)
{
    dialogs.OnDialog(PickModel("OR1400")).OnDialog([](QWidget& dialog) {
        for (QCheckBox* check : dialog.findChildren<QCheckBox*>()) {
            if (check->text() == "Digital inputs")
                check->click();
        }
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(GetDevice(AddFromCatalogue()).channelNames.contains("B8"));
}

TEST(FileDeviceDialog, TellsOfAnIdentifierThatFitsTheFilesOfAnotherDevice)
{
    TestDevices devices;
    FileDriverSettings& other = FileDriver::SettingsOf(GetDevice(devices.Add(DeviceType::FILEDRV)));
    other.fileType = FDFileType::Ascii;
    other.searchPaths = {{.path = TestPath("in"), .mask = "*.csv"}};
    other.sources = {{"oven10", 1}};
    const int index = devices.Add(DeviceType::FILEDRV);
    const auto notesOnOk = [index](const std::vector<FDSourceInfo>& sources, const FDSearchInfo& search,
                                   FDFileType type = FDFileType::Ascii) {
        FileDriverSettings& settings = FileDriver::SettingsOf(GetDevice(index));
        settings.fileType = type;
        settings.searchPaths = {search};
        settings.sources = sources;
        DialogDriver dialogs;
        const ScriptedPrompts user;
        dialogs.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
        EXPECT_EQ(Files(index).DoModal(), IdOk);
        EXPECT_EQ(GetDevice(index).channels, settings.ChannelCount());
        return user.shown;
    };
    const FDSearchInfo same{.path = TestPath("in/")};
    EXPECT_THAT(notesOnOk({{"Oven1", 2}}, same),
                ElementsAre("FILEDRV - 2 also records files for FILEDRV - 1: its identifier \"Oven1\" fits them too.\n"
                            "Add the character that follows in the file names, such as \"Oven1.\" or \"Oven1_\"."));
    const QStringList reverse = notesOnOk({{"kiln", 1}, {"oven10_b", 1}}, same);
    EXPECT_TRUE(reverse.value(0).startsWith("FILEDRV - 1 also records files for FILEDRV - 2"));

    EXPECT_THAT(notesOnOk({{"oven1.", 1}}, same), IsEmpty());
    EXPECT_THAT(notesOnOk({{"", 1}}, same), IsEmpty());
    EXPECT_THAT(notesOnOk({{"oven1", 1}, {"oven10", 1}}, same), IsEmpty());
    EXPECT_THAT(notesOnOk({{"oven1", 1}}, {.path = TestPath("out")}), IsEmpty());
    EXPECT_THAT(notesOnOk({{"oven1", 1}}, {.path = TestPath("in"), .mask = "oven1_*.csv"}), IsEmpty());
    other.fileType = FDFileType::Binary;
    EXPECT_THAT(notesOnOk({{"oven1", 1}}, same), IsEmpty());
    EXPECT_THAT(notesOnOk({{"oven1", 1}}, same, FDFileType::Binary), IsEmpty());
}

} // namespace
