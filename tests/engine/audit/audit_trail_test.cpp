#include "engine/audit/audit_trail.h"

#include "common/system/gui_call.h"
#include "engine/audit/audit_reader.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/users/users.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <QDir>

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;

namespace {

constexpr TimeValue ChristmasEve = 1735063509.0;

class AuditTrail : public testing::Test {
protected:
    void SetUp() override
    {
        trail.SetFolder(TestPath("AuditTrail"));
        trail.SetActive(true);
        SetLoginSession({.lastUserName = "anna", .lastUserId = "A7"});
        project->files.path = QString("C:\\Ovens\\Öfen, 1.pro");
    }
    std::vector<AuditRecord> Stored(AuditQuery query = {{}, 0, 4e9})
    {
        TheSaveManager().Drain();
        query.folder = trail.Folder();
        return ReadAuditTrail(query).value();
    }

    TestClock clock{ChristmasEve};
    AuditTrailManager trail;
    std::shared_ptr<CProject> project = MakeProject();
};

TEST_F(AuditTrail, KeepsEveryTextOfARecordUnreadableAtAGlance)
{
    const AuditTexts texts{"limit 5 (4)\r\n\x02", "why, oh why", "bert", "B1", "lab-pc"};
    trail.LogProjectAction(AuditAction::ProjectChanged, project.get(), texts);
    trail.LogAction(AuditAction::ProgramStarted);

    const auto records = Stored();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[0].texts, texts);
    EXPECT_EQ(records[0].projectGuid, project->settings.guid);
    const QByteArray file = ReadTestFile(TestPath("AuditTrail/2024_12.at"));
    EXPECT_TRUE(file.startsWith("\x02"
                                "1735063509.000,5,7,"));
    EXPECT_FALSE(file.contains("bert"));

    const AuditTable table = MakeAuditTable(records, true);
    EXPECT_THAT(table.rows[0], ElementsAre("24.12.2024 13:05:09", "bert (B1)", "lab-pc",
                                           "Project configuration changed", "C:\\Ovens\\Öfen, 1.pro"));
    EXPECT_THAT(table.rows[1], ElementsAre("", "        " + texts.text, "why, oh why", "", ""));
    EXPECT_THAT(MakeAuditTable(records, false).rows[2],
                ElementsAre("24.12.2024 13:05:09", "anna (A7)", "ZELK Start", ""));
    EXPECT_THAT(MakeAuditTable(records, false).columnWidths, ElementsAre(19, 9, 29, 20));
}

TEST_F(AuditTrail, DetectsAnyChangedOrMissingByte)
{
    trail.LogProjectAction(AuditAction::ProjectChanged, project.get(), {"text", "comment"});
    trail.LogAction(AuditAction::Logout);
    const QByteArray first = EncodeAuditRecord(Stored().at(0));
    const QByteArray file = ReadTestFile(TestPath("AuditTrail/2024_12.at"));
    const auto isNoticed = [](const QByteArray& contents) {
        return std::ranges::any_of(DecodeAuditRecords(contents), &AuditRecord::modified);
    };
    ASSERT_FALSE(isNoticed(file));
    for (qsizetype at = 0; at < file.size(); ++at) {
        for (const char value : {char(file[at] ^ 1), char(file[at] ^ 0x20), '\n', '\x02', ','}) {
            QByteArray changed = file;
            changed[at] = value;
            EXPECT_EQ(isNoticed(changed), changed != file) << at;
        }
        EXPECT_TRUE(isNoticed(QByteArray(file).remove(at, 1))) << at;
        if (at > 0 && at < first.size()) {
            EXPECT_THAT(DecodeAuditRecords(first.first(at) + file.sliced(first.size())),
                        ElementsAre(Field(&AuditRecord::modified, true), Field(&AuditRecord::modified, false)));
        }
    }

    // A record whose time was moved out of the range does not vanish.
    WriteTestFile(TestPath("AuditTrail/2024_12.at"), QByteArray(file).replace(1, 2, "16"));
    const AuditTable table = MakeAuditTable(Stored({{}, ChristmasEve, ChristmasEve}), false);
    ASSERT_EQ(table.rows.size(), 4u);
    EXPECT_THAT(table.rows[0].first(2), ElementsAre("!!Data modified!!", "anna (A7)"));
}

TEST_F(AuditTrail, SelectsByMonthTimeAndProject)
{
    for (const char* name : {"Oven", "Kiln", "", "Oven 2"}) {
        trail.LogAction(AuditAction::UserEvent, name);
        clock.Advance(20 * SecondsPerDay);
    }
    WriteTestFile(TestPath("AuditTrail/2024_12_temp.at"), "not read");
    const auto named = [](const char* name) { return Field(&AuditRecord::project, name); };
    EXPECT_THAT(Stored({{}, ChristmasEve + 1, ChristmasEve + 40 * SecondsPerDay}),
                ElementsAre(named("Kiln"), named("")));
    EXPECT_THAT(Stored({{}, 0, 4e9, "oven*"}), ElementsAre(named("Oven"), named("Oven 2")));
    EXPECT_FALSE(ReadAuditTrail({TestPath("nowhere"), 0, 4e9}));
}

TEST_F(AuditTrail, NamesTheProjectOfAServerByItsPathThere)
{
    project->remote.serverPath = "/plant/Oven.pro";
    trail.LogProjectAction(AuditAction::MeasurementStopped, project.get());
    EXPECT_THAT(Stored(), ElementsAre(Field(&AuditRecord::project, "/plant/Oven.pro")));
}

TEST_F(AuditTrail, ReadsLongFilesInPiecesAndCanBeCancelled)
{
    constexpr int Count = 10000;
    const QByteArray record = EncodeAuditRecord({ChristmasEve, AuditAction::UserEvent, "Oven", {}, {"Door", "Late"}});
    WriteTestFile(TestPath("AuditTrail/2024_12.at"), record.repeated(Count));
    double done = -1;
    const AuditQuery query{TestPath("AuditTrail"), 0, 4e9};
    const auto records = ReadAuditTrail(query, [&](double share) {
        EXPECT_GT(share, done);
        done = share;
    });
    ASSERT_TRUE(records);
    EXPECT_EQ(records->size(), Count);
    EXPECT_TRUE(std::ranges::none_of(*records, &AuditRecord::modified));
    EXPECT_GT(done, 0.5);
    EXPECT_EQ(records->front().texts.text.constData(), records->back().texts.text.constData()) << "one copy of a text";
    EXPECT_THROW(ReadAuditTrail(query, [](double) { throw WorkCancelled(); }), WorkCancelled);
}

TEST_F(AuditTrail, WritesNothingWhileOffOrMuted)
{
    trail.DisableFileLogging();
    trail.DisableFileLogging();
    trail.EnableFileLogging();
    trail.LogAction(AuditAction::Login);
    trail.EnableFileLogging();
    trail.SetActive(false);
    trail.LogAction(AuditAction::Logout);
    EXPECT_THAT(Stored(), IsEmpty());
    EXPECT_THAT(trail.RecentRecords(), ElementsAre(Field(&AuditRecord::action, AuditAction::Login)));
}

TEST_F(AuditTrail, NamesNobodyForWhatHappensAfterALogoutOrIsAskedForByNobodyHere)
{
    ChangeUsers([](UserAdministration& users) { users.settings.administrators[0] = {"Boss1", "A1", {}}; });
    SetLoginSession({.loggedIn = true, .administratorSlot = 0, .lastUserName = "Administrator", .lastUserId = "A1"});
    {
        const WorkForOthers client;
        trail.LogAction(AuditAction::MeasurementStopped);
    }
    trail.LogAction(AuditAction::Logout);
    SetLoginSession({.lastUserName = "Administrator", .lastUserId = "A1"});
    trail.LogAction(AuditAction::ScriptStarted);
    trail.LogAction(AuditAction::MeasurementPaused, {}, {.user = "Administrator"});

    QStringList users;
    for (const AuditRecord& record : Stored())
        users += record.texts.user + record.texts.userId;
    EXPECT_THAT(users, ElementsAre("", "AdministratorA1", "", "AdministratorA1"));
}

TEST_F(AuditTrail, InsistsOnOneCommentForAChange)
{
    ScriptedPrompts user;
    user.inputs = {"", "recalibrated"};
    ChangeSettings(
        [](BaseConfigInfo& settings) { settings.auditTrailFlags.Set(AuditTrailFlag::CommentAfterProjectChange); });
    QString comment;
    trail.LogProjectChange(AuditAction::ProjectChanged, *project, {}, comment);
    EXPECT_TRUE(user.inputPrompts.isEmpty()) << "nothing has changed";
    trail.LogProjectChange(AuditAction::ProjectChanged, *project, {"first", "second"}, comment);
    trail.LogProjectChange(AuditAction::ProjectChanged, *project, {"third"}, comment);
    EXPECT_THAT(user.shown, ElementsAre("Input must not be empty!"));
    EXPECT_EQ(user.inputPrompts.size(), 2);
    const auto entry = [](const char* text) {
        return Field(&AuditRecord::texts, AuditTexts{text, "recalibrated", "anna", "A7", GetLocalHostName()});
    };
    EXPECT_THAT(Stored(), ElementsAre(entry("first"), entry("second"), entry("third")));
}

TEST_F(AuditTrail, TheWindowsStayPaintedWhileAChangeIsRecordedForEachOfManyChannels)
{
    ScriptedPrompts user;
    QStringList lines;
    for (int channel = 1; channel <= 9000; ++channel)
        lines += QString("Channel %1").arg(channel);
    trail.LogProjectActions(AuditAction::ProjectChanged, *project, lines, {});
    EXPECT_GT(user.paintCount, 0);

    QStringList stored;
    for (const AuditRecord& record : Stored())
        stored += record.texts.text;
    EXPECT_EQ(stored, lines);
    EXPECT_EQ(trail.RecentRecords().back().texts.text, lines.last());
}

TEST_F(AuditTrail, ArchivesDeviceFilesWithoutOverwritingAndSaysWhenItCannot)
{
    GetDevice(0).name = "DX100 - 2";
    GetDevice(0).serial = "S1";
    const QString setup = TestPath("setup.pnl");
    for (const char* content : {"one", "two"}) {
        WriteTestFile(setup, content);
        EXPECT_TRUE(trail.ArchiveDeviceFile(0, setup, false, "sent"));
    }
    EXPECT_FALSE(trail.ArchiveDeviceFile(0, TestPath("missing"), true));
    EXPECT_EQ(ReadTestFile(TestPath("AuditTrail/DX100 - 2##20241224130509.pnl")), "one");
    EXPECT_EQ(ReadTestFile(TestPath("AuditTrail/DX100 - 2##20241224130509_2.pnl")), "two");
    const auto records = Stored();
    EXPECT_EQ(records.at(0).texts.text, "DX100 - 2(S1): " + setup + " --> DX100 - 2##20241224130509.pnl");
    EXPECT_TRUE(records.at(2).texts.text.endsWith("Operation failed!"));

    ScriptedPrompts user;
    EXPECT_TRUE(trail.CheckAppend());
    QDir(trail.Folder()).removeRecursively();
    EXPECT_FALSE(trail.CheckAppend());
    EXPECT_THAT(user.shown, ElementsAre("Cannot write to audittrail !!!"));
}

} // namespace
