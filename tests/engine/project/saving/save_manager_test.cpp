#include "engine/project/saving/saving_fixture.h"

#include "common/numbers/crc16.h"
#include "support/scripted_prompts.h"

#include <QDeadlineTimer>
#include <QElapsedTimer>
#include <QThread>
#include <QtEndian>

#include <semaphore>
#include <thread>

using testing::ElementsAre;
using enum SaveFlag;

namespace {

using Saving = SavingFixture;

/// For blocks with a header of two bytes.
QByteArray IndexEntry(std::int64_t position, bool withCrc)
{
    QByteArray entry("HHf");
    entry.resize(13, '\0');
    qToLittleEndian(position, entry.data() + 3);
    if (withCrc)
        qToLittleEndian(ComputeCrc16(entry.first(11)), entry.data() + 11);
    return entry;
}

TEST_F(Saving, AppendsRewritesAndDeletes)
{
    for (const char* name : {"home/log", "home/state", "home/old"})
        WriteTestFile(TestPath(name), "old ");
    Save("home/log", "1", Mergeable);
    Save("home/log", "2");
    Save("home/log", "3", Mergeable);
    Save("home/log", "4", Mergeable);
    Save("home/state", "new", Rewrite);
    Save("home/old", {}, {}, SaveKind::DeleteFile);
    Save("home/log", {}, {}, SaveKind::DeleteFile);
    saver.RunPass();
    EXPECT_EQ(saver.PendingCount(), 5u);

    EXPECT_TRUE(saver.Drain());
    EXPECT_EQ(Content("home/log"), "old 1234");
    EXPECT_EQ(Content("home/state"), "new");
    EXPECT_FALSE(QFile::exists(TestPath("home/old")));
}

TEST_F(Saving, WhatGathersForAFileTakesOneWrite)
{
    saver.SaveData({.kind = SaveKind::ProjectAlarms,
                    .path = TestPath("home/Oven.alm"),
                    .data = "begun\n",
                    .flags = Mergeable,
                    .project = project.get()});
    Save("home/Oven.alm", "ended by the stop\n", Mergeable, SaveKind::ProjectAlarms);
    saver.RunPass();
    EXPECT_EQ(saver.PendingCount(), 1u);
    Save("home/Oven.alm", "came during the pause\n", Mergeable, SaveKind::ProjectAlarms);
    saver.RunPass();
    EXPECT_EQ(saver.PendingCount(), 0u);
    EXPECT_EQ(Content("home/Oven.alm"), "begun\nended by the stop\ncame during the pause\n");
}

TEST_F(Saving, TheEndDoesNotWaitForADriveWithAFileToReplace)
{
    saver.Start();
    Save("away/old", {}, Rewrite, SaveKind::DeleteFile);
    const double start = clock.MonotonicSeconds();
    EXPECT_TRUE(saver.FlushAndStop());
    EXPECT_LT(clock.MonotonicSeconds() - start, 10);
}

TEST_F(Saving, TheEndComesAlsoWhileItsThreadHoldsTheOthers)
{
    saver.Start();
    {
        const SaveHold hold(*project);
        SaveScans("1111");
        EXPECT_TRUE(saver.FlushAndStop());
        EXPECT_EQ(Content("home/Oven.dat"), "1111");
    }
    saver.FlushAndStop(); // Now the thread can end, before the test's clock goes.
}

TEST_F(Saving, ARequestEndsTheRestOfTheThreadAlsoWhenAStopLooksAtItFirst)
{
    saver.Start();
    QElapsedTimer timer;
    timer.start();
    constexpr int Requests = 5;
    for (int count = 1; count <= Requests; ++count) {
        Save("home/log", "x");
        saver.ResolveFailedSaves(*project);
        while (Content("home/log").size() < count && timer.elapsed() < 30000)
            QThread::msleep(10);
    }
    EXPECT_LT(timer.elapsed(), 5000);
    saver.FlushAndStop();
}

TEST_F(Saving, WhoeverWaitsForAProjectsDataWaitsForNoneThatItRecordsMeanwhile)
{
    const SkippingClock realTime;
    saver.Start();
    SaveScans("first");
    std::jthread measurement([&](const std::stop_token& stop) {
        for (; !stop.stop_requested(); QThread::msleep(1))
            SaveScans("later");
    });
    EXPECT_TRUE(saver.WaitForProjectSaved(*project, 3));
    EXPECT_TRUE(Content("home/Oven.dat").startsWith("first"));
    measurement = {};
    saver.FlushAndStop();
}

TEST_F(Saving, ReplacesOnlyRequestsForTheSameFile)
{
    Save("home/a.abak", "a1", Replaceable, SaveKind::AlarmBackup);
    saver.RunPass();
    Save("home/a.abak", "a2", Replaceable, SaveKind::AlarmBackup);
    Save("home/b.abak", "b1", Replaceable, SaveKind::AlarmBackup);
    Save("home/a.abak", "a3", Replaceable, SaveKind::AlarmBackup);
    saver.Drain();
    EXPECT_EQ(Content("home/a.abak"), "a3");
    EXPECT_EQ(Content("home/b.abak"), "b1");
}

TEST_F(Saving, RebasesTheIndexEntriesOfMergedData)
{
    WriteTestFile(TestPath("home/Oven.dat"), QByteArray(1000, 'x'));
    for (const int size : {600, 300, 100000, 200}) {
        saver.SaveData({.kind = SaveKind::SecondCopy,
                        .path = TestPath("home/Oven.dat"),
                        .data = QByteArray(size, 'y'),
                        .flags = {Indexed, Mergeable},
                        .indexData = IndexEntry(0, false) + IndexEntry(111, false),
                        .indexLayout = {.blockHeaderLength = 2, .dataOffset = 40}});
    }
    saver.RunPass();
    EXPECT_EQ(saver.PendingCount(), 2u);
    saver.Drain();

    QByteArray expected;
    for (const int position : {1000, 1111, 1600, 1711, 1900, 2011, 101900, 102011})
        expected += IndexEntry(position - 40, true);
    EXPECT_EQ(Content("home/Oven.IDX"), expected);
}

TEST_F(Saving, LeavesNoShortIndexBehind)
{
    const auto saveIndexed = [&] {
        saver.SaveData({.kind = SaveKind::SecondCopy,
                        .path = TestPath("home/Copy.dat"),
                        .data = "data",
                        .flags = Indexed,
                        .indexData = IndexEntry(0, false),
                        .indexLayout = {.blockHeaderLength = 2}});
        EXPECT_TRUE(saver.Drain());
    };
    WriteTestFile(TestPath("home/Copy.dat"), "old ");
    QFile::link("/dev/full", TestPath("home/Copy.IDX"));
    saveIndexed();
    saveIndexed();
    EXPECT_EQ(Content("home/Copy.dat"), "old datadata");
    EXPECT_FALSE(QFile::exists(TestPath("home/Copy.IDX")));
}

TEST_F(Saving, HoldsAProjectsDataDuringMaintenanceAndNobodyElses)
{
    project->saving.underMaintenance = 1;
    for (int count = 0; count < 150; ++count)
        SaveScans("s");
    EXPECT_TRUE(saver.HasPendingSave(*project, SaveKind::ProjectData));
    EXPECT_FALSE(saver.HasPendingSave(*project, SaveKind::ProjectAlarms));
    Save("home/other", "x");
    EXPECT_FALSE(saver.WaitForProjectSaved(*project, 5));
    EXPECT_EQ(Content("home/other"), "x");
    EXPECT_EQ(Content("home/Oven.dat"), "");

    project->saving.underMaintenance = 0;
    EXPECT_TRUE(saver.WaitForProjectSaved(*project, 5));
    EXPECT_EQ(Content("home/Oven.dat").size(), 150);

    SaveScans("late");
    project.reset();
    EXPECT_FALSE(saver.Drain());
    EXPECT_EQ(saver.PendingCount(), 0u);
}

TEST_F(Saving, TellsOnceOfEachShortageOfMemory)
{
    saver.SetMemoryLimit(10000);
    for (int episode = 0; episode < 2; ++episode) {
        for (int count = 0; count < 5; ++count)
            Save("home/log", QByteArray(4000, 'x'));
        saver.Drain();
    }
    EXPECT_EQ(Content("home/log").size(), 16000);
    EXPECT_THAT(LoggedMessageKinds(), ElementsAre(MessageKind::NotEnoughMemory, MessageKind::NotEnoughMemory));
}

TEST_F(Saving, WhoeverWaitsForThePassWaitsForOneWriteAndTheWindowsStayPainted)
{
    constexpr int Requests = 50;
    ScriptedPrompts user;
    std::optional<SaveHold> hold(std::in_place, *project);
    std::jthread other([&] { const SaveHold turn(*project); });
    const QDeadlineTimer end(10'000);
    do { // The other may begin to wait in the middle of a pass.
        saver.Drain();
        for (int request = 0; request < Requests; ++request)
            Save("home/log", "x");
        saver.RunPass();
        saver.RunPass();
    } while (saver.PendingCount() != Requests - 1 && !end.hasExpired());
    EXPECT_EQ(saver.PendingCount(), Requests - 1u);
    saver.Drain();
    Save("away/alarms", "!", {}, SaveKind::ProjectAlarms);
    Save("home/other", "x");
    for (int pass = 0; pass < 5; ++pass)
        saver.RunPass();
    EXPECT_EQ(Content("home/other"), "x") << "behind lines that are tried at every pass";
    QDir().mkpath(TestPath("away"));
    EXPECT_TRUE(saver.Drain()) << "while somebody waits";
    hold.reset();
    other = {};

    std::binary_semaphore held(0);
    other = std::jthread([&] {
        const SaveHold pass(*project);
        held.release();
        for (int round = 0; round < 10; ++round) {
            QThread::msleep(10);
            clock.Advance(1);
        }
    });
    held.acquire();
    hold.emplace(*project);
    EXPECT_GT(user.paintCount, 0);
}

TEST(SaveThread, WritesEverythingFromManyThreadsInOrder)
{
    SaveManager saver;
    saver.Start();
    QByteArray expected;
    for (int line = 0; line < 300; ++line)
        expected += QByteArray::number(line) + '\n';
    {
        std::vector<std::jthread> senders;
        for (const char* name : {"a", "b", "c"}) {
            senders.emplace_back([&saver, path = TestPath(name)] {
                for (int line = 0; line < 300; ++line) {
                    saver.SaveData({.path = path,
                                    .data = QByteArray::number(line) + '\n',
                                    .flags = line % 7 ? SaveFlags(Mergeable) : SaveFlags()});
                }
            });
        }
    }
    EXPECT_TRUE(saver.FlushAndStop());
    for (const char* name : {"a", "b", "c"})
        EXPECT_EQ(ReadTestFile(TestPath(name)), expected);
}

} // namespace
