#include "engine/acquisition/messages/message_log.h"

#include "common/system/program_folders.h"
#include "common/system/program_state.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/table/device_table.h"
#include "engine/devices/table/device_types.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/hooks/remote_client.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/script_host.h"
#include "engine/project/saving/save_manager.h"
#include "engine/settings/program/settings.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_folder.h"

#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::Field;

namespace {

struct Listeners : AutomaticActions, ScriptHost, RemoteServer {
    void AddEmail(const AAMEmailInfo& mail) override { calls << mail.recipients.join('|') + ' ' + mail.body; }
    void AddOutput(const AAMOutputInfo& output, bool) override { calls << output.name; }
    void StartScript(const ScriptRequest& script) override
    {
        calls << QString("%1 %2 %3")
                     .arg(script.file)
                     .arg(static_cast<int>(script.context.kind))
                     .arg(script.context.argument);
    }
    void ZServSendMessage(ZClientMessage, const RemotePayload& payload) override { notifications << payload.text; }

    QStringList calls;
    QByteArrayList notifications;
    Connection<AutomaticActions> actions{*this};
    Connection<ScriptHost> scripts{*this};
    Connection<RemoteServer> server{*this};
};

class Messages : public testing::Test {
protected:
    void SetUp() override
    {
        ProgramFolders folders;
        folders.work = TestFolder();
        SetProgramFolders(folders);
        GetDevice(0).type = DeviceType::DA100;
        GetDevice(0).specifier = 3;
        GetDevice(0).comment = "Hall";
    }
    QByteArray SavedFile() const
    {
        TheSaveManager().Drain();
        return ReadTestFile(path);
    }
    std::vector<DAMessage> Reloaded(const QByteArray& contents, bool resuming = false) const
    {
        WriteTestFile(path, contents);
        MessageLog nextRun;
        nextRun.LoadMessages(resuming);
        return nextRun.Messages();
    }

    const QString path = TestPath("#devmsg.bin");
    TestClock clock;
    MessageLog& log = TheMessageLog();
};

auto HasText(const char* text)
{
    return Field(&DAMessage::text, text);
}

TEST_F(Messages, AreStoredByteForByte)
{
    AddDeviceMessage(MessageKind::DeviceNotReady, "no\r\n\treply", 0, 2.0);
    AddDeviceMessage(MessageKind::Autostart, {}, NoMessageDevice, 2.0);
    const QByteArray file = QByteArray::fromHex("02000000 02000000"
                                                "0000000000000040 0000000000000000 00000000 25000000 03000000 01"
                                                "0000000000 00000000 3b2b"
                                                "0000000000000040 0000000000000000 04000000 00000000 00000000 00"
                                                "0000000000 00000000 31bf") +
                            " (Hall) noreply\n";
    EXPECT_EQ(SavedFile(), file);
    EXPECT_EQ(Reloaded(file), log.Messages());
    EXPECT_EQ(FormatMessage(log.Messages()[0]).text, "DA100-3  (Hall) noreply");
    EXPECT_EQ(FormatMessage(log.Messages()[1]).kind, "*** Autostart ***");
    EXPECT_EQ(FormatMessage({.kind = MessageKind::DeviceReportsError, .text = "of an unknown device"}).text,
              "of an unknown device");
}

TEST_F(Messages, KeepOnlyTheNewest)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.messages.maxMessages = 3; });
    for (const char* text : {"1", "2", "", "4"})
        AddDeviceMessage(MessageKind::SqlError, text);
    EXPECT_THAT(Reloaded(SavedFile()), ElementsAre(HasText("2"), HasText(""), HasText("4")));
    log.DeleteAll();
    EXPECT_TRUE(Reloaded(SavedFile()).empty());

    constexpr std::size_t Most = 10000; // that the settings allow
    EXPECT_EQ(Reloaded(EncodeMessageFile(std::deque<DAMessage>(Most))).size(), Most);
}

TEST_F(Messages, ThoseOfAServiceSurviveACompanionThatHasMissedSome)
{
    AddDeviceMessage(MessageKind::SqlError, "known");
    const QByteArray known = SavedFile();
    AddDeviceMessage(MessageKind::SqlError, "missed");
    const QByteArray ofService = SavedFile();

    WriteTestFile(path, known);
    log.ReloadMessages();
    WriteTestFile(path, ofService);
    SetProgramMode(ProgramMode::ServiceClient);
    AddDeviceMessage(MessageKind::SqlOk, "own");
    EXPECT_EQ(SavedFile(), ofService);
    log.ReloadMessages();
    EXPECT_THAT(log.Messages(), ElementsAre(HasText("known"), HasText("missed")));
}

TEST_F(Messages, TheServiceDeletesThemWithItsCompanion)
{
    struct Service : RemoteClient {
        bool IsServiceConnectionOpen() override { return true; }
        bool ZClientSendMessage(int, ZServMessage message, const RemotePayload& payload) override
        {
            told.emplace_back(message, payload.value);
            return true;
        }
        std::vector<std::pair<ZServMessage, int>> told;
    } service;
    const Connection<RemoteClient> connection(service);
    log.DeleteAll();
    EXPECT_THAT(service.told, ElementsAre(std::pair(ZSERV_MSG_PROGRAM_SETTINGS, 4)));
}

TEST_F(Messages, ADamagedFileIsReportedAndTheRestKept)
{
    for (const char* text : {"one", "two"})
        AddDeviceMessage(MessageKind::SqlError, text);
    const QByteArray file = SavedFile();
    QByteArray damaged = file;
    damaged[10] = 'x';
    const auto report = Field(&DAMessage::kind, MessageKind::MessageFileModified);

    ScriptedPrompts user;
    EXPECT_THAT(Reloaded(damaged, true), ElementsAre(HasText("two"), report));
    EXPECT_TRUE(user.shown.isEmpty());
    EXPECT_THAT(Reloaded(file.first(60)), ElementsAre(HasText(""), report));
    EXPECT_THAT(user.shown, ElementsAre("Message file modified"));

    damaged[0] = 1; // The first version had no CRC.
    EXPECT_THAT(Reloaded(damaged), ElementsAre(HasText("one"), HasText("two")));
}

TEST_F(Messages, SetOffTheirGroupsActionsOnceAndReachClientsUnlessRemote)
{
    Listeners listeners;
    ChangeSettings([](BaseConfigInfo& settings) { settings.messages.groups[3] = {0, "Horn", "a@b.c", "disk.vbs"}; });
    AddDeviceMessage(MessageKind::DiskFull, "D:");
    log.AddMessage({.kind = MessageKind::SqlOk}, true);
    EXPECT_THAT(listeners.notifications, ElementsAre("1735063509.000000,24,0,0,1,0,0,0\nD:\n"));

    ASSERT_TRUE(log.HasNewMessages());
    EXPECT_FALSE(log.HandleNewMessage());
    EXPECT_FALSE(log.HasNewMessages());
    SetProgramMode(ProgramMode::ServiceClient);
    AddDeviceMessage(MessageKind::DiskFull, "E:");
    log.HandleNewMessage();
    EXPECT_THAT(listeners.calls, ElementsAre("a@b.c 24.12.2024 13:05:09: <" + GetLocalHostName() + "> Disk full! D:",
                                             "Horn", "disk.vbs 103 24.12.2024 13:05:09;Disk full!;D:"));
}

TEST_F(Messages, AScriptForScriptErrorsIsNotStartedByItsOwn)
{
    Listeners listeners;
    ChangeSettings([](BaseConfigInfo& settings) { settings.messages.groups[5].script = "Scripts/Alert.vbs"; });
    AddDeviceMessage(MessageKind::ScriptError, "'Alert'  Line:1  Char:1 Syntax error ;If");
    AddDeviceMessage(MessageKind::ScriptError, "Cannot load script: Scripts/Alert.vbs");
    log.HandleNewMessage();
    EXPECT_THAT(listeners.calls, testing::IsEmpty());
    AddDeviceMessage(MessageKind::ScriptError, "'Other'  Line:1  Char:1 Syntax error ;If");
    log.HandleNewMessage();
    EXPECT_THAT(listeners.calls, testing::SizeIs(1));
}

} // namespace
