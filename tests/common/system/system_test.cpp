#include "common/files/files.h"
#include "common/system/file_version_info.h"
#include "common/system/low_memory.h"
#include "common/system/manual.h"
#include "common/system/ordered_work.h"
#include "common/system/program_folders.h"
#include "common/system/registry.h"
#include "common/system/system_info.h"
#include "common/system/utf8.h"
#include "common/text.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "support/address_space_limit.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <QFile>
#include <QLocale>
#include <QProcess>

#include <numeric>

#include <gmock/gmock.h>

TEST(LowMemory, TheFirstFailureIsSurvivedAndReported)
{
    KeepMemoryReserve();
    std::get_new_handler()();
    EXPECT_TRUE(TakeLowMemoryReport());
    EXPECT_THROW(std::get_new_handler()(), std::bad_alloc);
    EXPECT_FALSE(TakeLowMemoryReport());
}

TEST(OrderedWork, IsDoneWhereTheComputerHasNoFurtherThreads)
{
    std::int64_t done = 0;
    OrderedWork work(100, [](int, std::int64_t, int) {});
    {
        const AddressSpaceLimit limit(1'000'000); // a thread needs more
        EXPECT_NO_THROW(work.Run([&](std::int64_t, int) { return ++done, true; }));
    }
    EXPECT_EQ(done, 100);
}

TEST(Clock, FollowsTheWallClockThroughTheRepeatedHour)
{
    qputenv("TZ", "Europe/Berlin");
    constexpr std::int64_t FirstHalfPastTwo = 1'729'989'000'250; // 27.10.2024 00:30:00.25 UTC
    constexpr TimeValue HalfPastTwo = 1'729'996'200.25 + RuntimeZoneOffset;
    EXPECT_EQ(UtcMillisecondsToTimeValue(FirstHalfPastTwo), HalfPastTwo);
    EXPECT_EQ(UtcMillisecondsToTimeValue(FirstHalfPastTwo + 3'600'000), HalfPastTwo);

    TestClock clock;
    clock.Set(2040, 1, 1, 0, 0, 0.5);
    EXPECT_EQ(GetTimeSecondsUtc(), 2'208'988'800.0);
}

TEST(ProgramFolders, FillThePathMacros)
{
    ProgramFolders folders = {.program = "C:\\Bin\\", .work = "D:\\", .projects = "($WorkDir)\\Proj\\"};
    folders.replacements = {{{"D:", "E:"}, {"", "never"}, {"proj", "Plans"}}};
    SetProgramFolders(folders);
    EXPECT_EQ(ApplyPathSubstitutions("($exedir)|($PROJECTDIR)|($MATHDIR)"), "C:\\Bin|D:\\Proj\\|");
    folders.useReplacements = true;
    SetProgramFolders(folders);
    EXPECT_EQ(ApplyPathSubstitutions("($PROJECTDIR)a"), "E:\\Plans\\a");
}

TEST(ProgramFolders, TheLocalFolderIsCreatedOnlyWhenConfirmed)
{
    ScriptedPrompts prompts;
    prompts.answers = {REQ_CANCEL, REQ_CONFIRMED};
    SetProgramFolders({.useLocalConfig = true, .localConfig = TestPath("a\\b")});
    EnsureLocalConfigFolder();
    EXPECT_FALSE(IsDirectory(TestPath("a")));
    EnsureLocalConfigFolder();
    EnsureLocalConfigFolder();
    EXPECT_TRUE(IsDirectory(TestPath("a/b")));
    EXPECT_EQ(prompts.shown.size(), 2);
}

TEST(Manual, OpensAtTheTopicOfTheOpenDialog)
{
    TestClock clock;
    ScriptedPrompts prompts;
    qputenv("PATH", TestFolder().toUtf8());
    SetProgramFolders({.program = TestFolder()});
    OpenManualAtTopic(0);
    EXPECT_TRUE(prompts.shown.join("").endsWith("zelk9e.pdf")); // it is missing
    WriteTestFile(TestPath("zelk9e.pdf"), "%PDF");
    clock.Advance(2);
    OpenManualAtTopic(0);
    OpenManualAtTopic(0); // the key is held down
    clock.Advance(2);
    SetCurrentHelpTopic(999'999);
    OpenManualAtTopic(0);
    EXPECT_EQ(prompts.opened, QStringList{TestPath("zelk9e.pdf")});

    EXPECT_EQ(ManualReaderArguments("/opt/FoxitReader", "m.pdf", "A b").join('|'),
              "m.pdf|/A|nameddest=A b|zoom=100|pagemode=bookmarks");
    EXPECT_EQ(ManualReaderArguments("acrobat", "m.pdf", "").join('|'),
              "/A|nameddest=&zoom=100&pagemode=bookmarks|m.pdf");
    EXPECT_EQ(ManualReaderArguments("/usr/bin/evince", "m.pdf", "Batch").join('|'), "--named-dest=Batch|m.pdf");
    EXPECT_EQ(ManualReaderArguments("firefox-esr", "/a b/m.pdf", "Batch").join('|'),
              "file:///a%20b/m.pdf#nameddest=Batch");
}

TEST(Manual, HasAPlaceForEveryHelpTopic)
{
    QProcess reader;
    reader.start("pdfinfo", {"-dests", ProgramFolderOfBuild() + "/zelk9e.pdf"});
    ASSERT_TRUE(reader.waitForFinished());
    const QString places = QString::fromUtf8(reader.readAllStandardOutput());
    std::vector<int> topics(78);
    std::iota(topics.begin(), topics.end(), 3393);
    for (const int topic : {3500, 3834, 3843, 3848})
        topics.push_back(topic);
    for (int topic = 24140; topic <= 24155; ++topic)
        topics.push_back(topic);
    for (const int topic : topics) {
        const QString name = LoadResourceText(topic);
        EXPECT_TRUE(name.isEmpty() || places.contains('"' + name + '"')) << topic << ' ' << qPrintable(name);
    }
}

TEST(SystemInfo, ReadsSeparatorsAndDateOrderFromALocale)
{
    const auto describe = [](const char* name) {
        const LocaleSettings s = LocaleSettingsOf(QLocale(name));
        return QByteArray::number(int(s.dateOrder)) + s.decimalSeparator + s.dateSeparator + s.timeSeparator +
               QByteArray::number(s.firstDayOfWeek);
    };
    EXPECT_EQ(describe("de_DE"), "1,.:0");
    EXPECT_EQ(describe("en_US"), "0./:6");
    EXPECT_EQ(describe("sv_SE"), "2,-:0");
    EXPECT_EQ(describe("C"), "1..:0");
    EXPECT_GT(GetAvailableVirtualMemory(), 1'000'000u);
}

TEST(SystemInfo, ALibraryHasTheVersionOfItsRealFile)
{
    WriteTestFile(TestPath("libx.so.1.20.3"), "x");
    WriteTestFile(TestPath("liby.so"), "x");
    QFile::link(TestPath("libx.so.1.20.3"), TestPath("libx.so"));
    EXPECT_EQ(FileVersionInfo::OfFile(TestPath("libx.so"))->ToText(), "1.20.3.0");
    EXPECT_FALSE(FileVersionInfo::OfFile(TestPath("liby.so")));
}

TEST(Registry, KeepsBytes)
{
    const QByteArray value("C:\\a\0", 5);
    EXPECT_EQ(ReadRegistryValue("Software\\Test", "Name"), std::nullopt);
    ASSERT_TRUE(WriteRegistryValue("Software\\Test", "Name", value));
    EXPECT_EQ(ReadRegistryValue("software\\test", "NAME"), value);
}

TEST(Utf8, WhatIsNoneIsReadAsTheCodePage)
{
    EXPECT_EQ(DecodeEither("\u03A9\u20AC"), u"\u03A9\u20AC");
    EXPECT_EQ(DecodeEither("L\xE4"), u"L\u00E4");
}
