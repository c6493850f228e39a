#include "common/files/crc_trailer.h"
#include "common/time/clock.h"
#include "engine/audit/audit_trail.h"
#include "engine/hooks/notification_status.h"
#include "engine/project/dataops/deleting/data_archive.h"
#include "engine/project/queues/command_queue.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "features/remote/central/krs_operations.h"
#include "features/remote/central/krs_pending_data.h"
#include "support/central_server.h"
#include "support/logged_messages.h"
#include "support/scripted_prompts.h"
#include "support/test_engine.h"
#include "support/test_folder.h"

#include <QRegularExpression>

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

class Krs : public testing::Test {
protected:
    Krs() { TheAuditTrail().SetFolder(TestPath("audit")); }

    void Connect()
    {
        server.Up();
        ASSERT_TRUE(client.Connect());
    }

    static QStringList FilesIn(const QString& folder)
    {
        return QDir(TestPath(folder)).entryList(QDir::AllEntries | QDir::NoDotAndDotDot);
    }

    ScriptedPrompts user;
    TestEngine engine;
    CentralServer server;
    std::atomic<int> reloads = 0;
    KRSOperations client{[this] { ++reloads; }};
};

TEST_F(Krs, WhatGathersWhileItIsDownArrivesExactlyOnce)
{
    EXPECT_FALSE(client.Connect());
    TheAuditTrail().SetActive(true);
    TheAuditTrail().LogAction(AuditAction::ProgramStarted, {}, {"spooled"});
    TheSaveManager().Drain();
    for (const char* name : {"Meter.set", "Oven##1/Oven.pro", "Oven##1/Oven.dat", "Oven##1/notes.txt"})
        WriteTestFile(TestPath("audit/") + name, "x");
    WriteTestFile(TheAuditTrail().PendingTransferFile(),
                  QString("1\n%1/Meter.set\n0\nOven##1\n%1/Oven##1/Oven.pro\n").arg(TestPath("audit")).toUtf8());
    for (int pass = 0; pass < 3; ++pass)
        client.Manager().RunPass();
    EXPECT_TRUE(TheNotificationStatus().centralServerError);

    server.Up();
    for (int pass = 0; pass < 3; ++pass)
        client.Manager().RunPass();
    TheAuditTrail().LogAction(AuditAction::ProgramStarted, {}, {"live"});
    const QStringList received = server.Received();
    EXPECT_EQ(received.filter(QRegularExpression("^4 ")).size(), 2);
    EXPECT_THAT(received.filter(QRegularExpression("^(10.|7) ")),
                testing::UnorderedElementsAre("102 Meter.set|x", "101 Oven##1\\Oven.pro|x", "101 Oven##1\\Oven.dat|x",
                                              "7 Oven##1|"));
    EXPECT_THAT(FilesIn("audit"), ElementsAre("2024_12.at", "Oven##1"));
    EXPECT_THAT(FilesIn("audit/Oven##1"), ElementsAre("notes.txt"));
    EXPECT_EQ(reloads, 1);
    EXPECT_FALSE(TheNotificationStatus().centralServerError);

    server.Down();
    EXPECT_TRUE(Eventually([&] { return !client.SendAdminLogLine("lost") && client.IsReconnecting(); }));
    using enum MessageKind;
    EXPECT_THAT(LoggedMessageKinds(), ElementsAre(CentralServerUnavailable, CentralServerOk, CentralServerUnavailable));
}

TEST_F(Krs, WhatAServiceIsSendingItsDesktopLeavesAlone)
{
    WriteTestFile(TestPath("audit/Lab_temp.nat"), "record");
    int sent = 0;
    KrsSenders send;
    send.auditText = [&](const QByteArray&) {
        if (++sent == 1)
            SendPendingData(send); // as the other program would now
        return true;
    };
    SendPendingData(send);
    EXPECT_EQ(sent, 1);
    EXPECT_THAT(FilesIn("audit"), IsEmpty());
}

TEST_F(Krs, ATransferThatFailsStaysPendingWithItsFiles)
{
    Connect();
    EXPECT_FALSE(client.SendBackupFiles("Oven", {TestPath("missing.dat")}));
    EXPECT_THAT(server.Received(), IsEmpty());

    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.krsTimeoutSeconds = 1; });
    server.Store("mute", "101");
    const QByteArray record = "0\nOven\n" + TestPath("audit/Oven/Oven.pro").toUtf8() + '\n';
    WriteTestFile(TestPath("audit/Oven/Oven.pro"), "x");
    WriteTestFile(TheAuditTrail().PendingTransferFile(), record);
    client.Connect();
    EXPECT_EQ(ReadTestFile(TheAuditTrail().PendingTransferFile()), record);
    EXPECT_THAT(server.Received().filter("7 "), IsEmpty());

    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.krsTimeoutSeconds = 30; });
    server.Store("mute", {});
    ASSERT_TRUE(client.Connect());
    EXPECT_EQ(server.Received().last(), "7 Oven|");
    EXPECT_THAT(FilesIn("audit"), IsEmpty());
}

TEST_F(Krs, AServerThatHangsLeavesTheWindowsPainted)
{
    const SkippingClock clock;
    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.krsTimeoutSeconds = 1; });
    Connect();
    server.Store("mute", "4");
    EXPECT_FALSE(client.SendAuditRecord("record"));
    EXPECT_GT(user.paintCount, 10);
}

TEST_F(Krs, NamesakesDeletedInOneSecondKeepABackupEach)
{
    const Connection<KRSClient> connection{client};
    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.useKrs = true; });
    Connect();
    std::set<QString> names;
    for (const char* plant : {"North", "South"}) {
        const QString path = TestPath(QString(plant) + "/Oven.pro");
        WriteTestFile(path, plant);
        names.insert(BackupProjectFiles(path).value_or(QString()));
    }
    EXPECT_EQ(names.size(), 2u) << names.begin()->toStdString();
}

TEST_F(Krs, TheUserFileIsReplacedOnlyByAWholeOne)
{
    Connect();
    EXPECT_EQ(client.QueryUserFile(), false);
    const QByteArray file = "users" + MakeCrcTrailer("users");
    WriteTestFile(UserFilePath(), file);
    ASSERT_TRUE(client.SendUserFile());
    EXPECT_EQ(reloads, 1) << "the server has told of the change";
    EXPECT_EQ(client.FetchUserFile(false), UserFileResult::Read);
    EXPECT_EQ(ReadTestFile(UserFilePath()), file);
    EXPECT_THAT(server.Received(), testing::IsSupersetOf({"4294967295 ", "2147483651 "}))
        << "completed and acknowledged";

    server.Store("user.inf", "newer");
    server.Store("short", "1");
    EXPECT_EQ(client.FetchUserFile(true), UserFileResult::Failed);
    EXPECT_EQ(server.Received().last(), "2 ||||");
    EXPECT_EQ(ReadTestFile(UserFilePath()), file);
    server.Store("short", {});
    EXPECT_EQ(client.FetchUserFile(true), UserFileResult::Read);
    EXPECT_EQ(ReadTestFile(UserFilePath()), "newer" + MakeCrcTrailer("newer"));
    server.Store("reserved", "1");
    EXPECT_EQ(client.FetchUserFile(true), UserFileResult::Refused);
}

TEST_F(Krs, FetchesTheAuditTrailMonthByMonthAndTheAdministratorLog)
{
    Connect();
    server.Store("2023_11.at", "november");
    server.Store("2024_02.at", "february");
    WriteTestFile(TestPath("audit/2020_01.pnat"), "old");
    ASSERT_TRUE(client.FetchAuditFiles(TestPath("audit"), MakeTimeValue({15, 11, 2023}), MakeTimeValue({10, 2, 2024})));
    EXPECT_THAT(server.Received().filter("206 "),
                ElementsAre("206 2023_11.at|", "206 2023_12.at|", "206 2024_01.at|", "206 2024_02.at|"));
    EXPECT_THAT(FilesIn("audit"), ElementsAre("2023_11.pnat", "2024_02.pnat"));
    EXPECT_EQ(ReadTestFile(TestPath("audit/2024_02.pnat")), "february");

    server.Store("admin.log", "altered" + MakeCrcTrailer("lines"));
    EXPECT_FALSE(client.FetchAdminLog(TestPath("log")));
    EXPECT_EQ(server.Received().filter("212 ").size(), 6);
    server.Store("admin.log", "lines");
    EXPECT_TRUE(client.FetchAdminLog(TestPath("log")));
    EXPECT_EQ(ReadTestFile(TestPath("log")), "lines" + MakeCrcTrailer("lines"));
}

TEST_F(Krs, TakesOnlyTheFilesItAskedForAndOnlyIntoTheirFolder)
{
    Connect();
    const QString folder = TestPath("in/Oven##20241224");
    ASSERT_TRUE(client.RequestBackupFile("Oven##20241224.pro", folder));
    EXPECT_THAT(FilesIn("in"), ElementsAre("Oven##20241224"));
    EXPECT_THAT(FilesIn("in/Oven##20241224"), ElementsAre("Oven.dat", "Oven.pro"));
    ASSERT_EQ(TheCommandQueue().Commands().size(), 1u);
    EXPECT_EQ(TheCommandQueue().Commands().front().text1, folder + "/Oven.pro");

    ASSERT_TRUE(client.RequestArchivedFile("Meter##1.set", TestPath("in")));
    EXPECT_EQ(ReadTestFile(TestPath("in/Meter##1.set")), "setup");
}

TEST_F(Krs, ALongTransferHoldsUpNoAuditRecord)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.krsTimeoutSeconds = 2; });
    Connect();
    server.Store("mute", "102");
    WriteTestFile(TestPath("Meter.set"), "x");
    std::jthread worker([this] { client.SendArchivedFile(TestPath("Meter.set")); });
    ASSERT_TRUE(Eventually([this] { return !server.Received().isEmpty(); }));
    engine.clock.Advance(11);
    EXPECT_FALSE(client.SendAuditRecord("x"));
    EXPECT_FALSE(client.IsReconnecting()) << "the server is busy, not gone";
}

TEST_F(Krs, TheProgramsStartWaitsForAServerThatDoesNotAnswerYet)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.userFile.krsTimeoutSeconds = 1; });
    server.Store("mute", "208");
    server.Up();
    const std::jthread starting([this, before = engine.clock.SleepCount()] {
        EXPECT_TRUE(Eventually([&] { return engine.clock.SleepCount() > before; })) << "the pause between two attempts";
        server.Store("mute", {});
    });
    EXPECT_TRUE(client.ConnectWithRetries());
}

TEST_F(Krs, AServerOfAnotherVersionIsRefused)
{
    server.Store("version", "3");
    server.Up();
    EXPECT_FALSE(client.ConnectWithRetries());
    for (int pass = 0; pass < 3; ++pass)
        client.Manager().RunPass();
    EXPECT_THAT(user.shown, ElementsAre("The KRS has the wrong version."));
    EXPECT_FALSE(client.SendAuditRecord("x"));
}

} // namespace
