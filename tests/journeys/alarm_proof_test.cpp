// An alarm from its set-up in the dialogs to its proof after a restart, with real peers for all that it sets off.

#include "common/time/clock.h"
#include "drivers/modbus/modbus_driver.h"
#include "engine/acquisition/alarms/alarm_action_queue.h"
#include "engine/devices/config/device_config_file.h"
#include "engine/devices/table/device_table.h"
#include "engine/hooks/automatic_actions.h"
#include "engine/project/queues/command_queue.h"
#include "engine/settings/program/settings.h"
#include "engine/settings/startup/program_paths.h"
#include "features/alarms/logs/action_log_file.h"
#include "features/alarms/ui/online/alarm_online_view.h"
#include "features/alarms/ui/settings/action_editors.h"
#include "features/alarms/ui/settings/alarm_dialog.h"
#include "features/alarms/ui/settings/channel_alarm_dialog.h"
#include "features/alarms/ui/settings/level_dialogs.h"
#include "features/project_editor/ui/grid/config_commands.h"
#include "features/project_editor/ui/grid/config_view.h"
#include "platform/io/serial_line.h"
#include "support/logged_messages.h"
#include "support/mail_server.h"
#include "support/modbus_server.h"
#include "support/scripted_prompts.h"
#include "support/ui/dialog_driver.h"
#include "support/ui/grid_driver.h"
#include "support/ui/running_program.h"
#include "toolkit/frames/view_commands.h"

#include <QPlainTextEdit>

#include <gmock/gmock.h>

namespace {

using testing::Contains;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

constexpr int Patience = 30000;
constexpr int ModemPort = 2;
constexpr int HornCoil = 4;
constexpr char EndOfSms = '\x1A';

bool Await(const std::function<bool()>& condition)
{
    return QTest::qWaitFor(condition, Patience);
}

/// The chosen cells of each row of the window that the command opens.
std::vector<std::string> RowsOf(CommandId id, std::initializer_list<int> columns)
{
    EXPECT_TRUE(RunCommand(id));
    const XListCtrl& list = dynamic_cast<XListView&>(*AllViews().back()).List();
    std::vector<std::string> rows;
    for (int row = 0; row < list.GetItemCount(); ++row) {
        QStringList cells;
        for (const int column : columns)
            cells += list.GetCellText(row, column);
        rows.push_back(cells.join(';').toStdString());
    }
    return rows;
}

bool AwaitActionRecords(std::size_t count)
{
    return Await([count] {
        const auto log = ReadActionLog(GetActionLogFileName(GetLocalTimeSeconds()));
        return log && log->records.size() >= count;
    });
}

void AddActions(DialogDriver& windows)
{
    windows.OnDialog([](QWidget& dialog) {
        for (const int button : {AlarmDialog::IdAddEmail, AlarmDialog::IdAddSms, AlarmDialog::IdAddOutput})
            Click(dialog, button);
        Click(dialog, IdOk);
    });
    windows.OnDialog([](QWidget& dialog) {
        Type(dialog, DialogEmail::IdRecipient1, "foreman@plant.test");
        Type(dialog, DialogEmail::IdSubject, "Boiler");
        Control<QPlainTextEdit>(dialog, DialogEmail::IdMessage).setPlainText("Come at once");
        Click(dialog, IdOk);
    });
    windows.OnDialog([](QWidget& dialog) {
        Type(dialog, SMSDialog::IdNumber[0], "0170111111");
        Control<QPlainTextEdit>(dialog, SMSDialog::IdMessage).setPlainText("Call\nback");
        Click(dialog, IdOk);
    });
    windows.OnDialog([](QWidget& dialog) {
        Choose(dialog, AlarmOutputDialog::IdBehaviour, "Reset with Ack");
        Click(dialog, IdOk);
    });
    EXPECT_TRUE(RunCommand(ConfigCmd::AlarmSettings));
}

/// Behind the example's own message.
void GiveActionsToFirstChannel(DialogDriver& windows, ChannelGrid& grid)
{
    windows.OnDialog([](QWidget& dialog) {
        Click(dialog, ChannelAlarmDialog::IdActions[0]);
        Click(dialog, ChannelAlarmDialog::IdOptions[0]);
        Click(dialog, IdOk);
    });
    windows.OnDialog([](QWidget& dialog) {
        for (const int slot : {1, 2, 3})
            Control<QComboBox>(dialog, IdSlotAction[slot]).setCurrentIndex(slot + 1);
        Click(dialog, IdOk);
    });
    // A busy machine may miss a scan, which would otherwise end the alarm and raise a second one.
    windows.OnDialog([](QWidget& dialog) {
        Click(dialog, DialogChannelAlarmOptions::IdHold);
        Click(dialog, IdOk);
    });
    ClickCell(grid, 1, ConfigColumn::Alarm);
}

class AlarmProof : public testing::Test {
protected:
    void Start()
    {
        program.reset();
        program.emplace("0.05", QStringList{"--modbus", QString::number(plant.Port())});
        EXPECT_TRUE(Await([] { return TheCommandQueue().IsEmpty(); }));
    }

    /// A project that is left open would stay in memory, and the next start would not read its files.
    static void CloseProject()
    {
        ScriptedPrompts user;
        for (const CommandId command : {Cmd::Stop, Cmd::CloseAllProjects}) {
            user.answers = {REQ_CONFIRMED};
            EXPECT_TRUE(RunCommand(command));
        }
        ASSERT_TRUE(Await([] { return CountProjectDocuments() == 0; }));
    }

    void StartWithHorn()
    {
        Start();
        ASSERT_TRUE(AwaitScans());
        ASSERT_NO_FATAL_FAILURE(CloseProject());
        ModbusDriver::SettingsOf(GetDevice(0))
            .writeList.push_back({.address = HornCoil + 1, .tag = "Horn", .outputKind = ModbusOutputKind::Coil});
        ASSERT_TRUE(SaveCfgFile());
        Start();
    }

    bool AwaitScans()
    {
        const int before = program->project->run.scanCount;
        return Await([&] { return program->project->run.scanCount > before + 20; });
    }

    /// The modem answers every command, and the text of an SMS with `result`.
    void ServeModem(const QByteArray& result)
    {
        const auto answer = [result](const QByteArray& request) {
            if (request.contains(EndOfSms))
                return result;
            return QByteArray(request.contains("AT+CMGS") ? "\r\n> " : "\r\nOK\r\n");
        };
        modem.Serve(answer, {});
    }

    void SetUpActions(int mailPort)
    {
        ChangeSettings([mailPort](BaseConfigInfo& settings) {
            settings.alarms.openWindow = settings.email.enabled = settings.sms.active = true;
            settings.email.server = "127.0.0.1";
            settings.email.port = mailPort;
            settings.email.sender = "zelk@plant.test";
            settings.email.retries = settings.sms.retries = 2;
            settings.email.waitSeconds = settings.sms.waitSeconds = 0;
            settings.sms.port = ModemPort;
        });

        DialogDriver windows;
        ScriptedPrompts user;
        ASSERT_TRUE(RunCommand(Cmd::ProjectConfiguration));
        QApplication::processEvents();
        auto& view = dynamic_cast<ConfigView&>(*ActiveXView());
        AddActions(windows);
        GiveActionsToFirstChannel(windows, view.Grid());
        Click(view, ConfigView::IdSave);
        ASSERT_TRUE(AwaitScans());
        ASSERT_EQ(program->project->settings.alarms.actions.size(), 5u) << qPrintable(user.shown.join('\n'));
    }

    static void Acknowledge(const QString& comment)
    {
        XListCtrl& list = FindOpenView<AlarmOnlineView>()->List();
        ASSERT_TRUE(Await([&] { return list.GetItemCount() == 1; }));
        ScriptedPrompts user;
        user.inputs = {comment};
        QTest::mouseClick(list.viewport(), Qt::LeftButton, {}, list.GetCellRect(0, 0).center());
    }

    /// The source, kind, status and message of each line of the action log.
    static std::vector<std::string> ActionLogRows() { return RowsOf(Cmd::AlarmActionLog, {1, 2, 3, 4}); }

    ModbusServer plant;
    PtyPeer modem{ModemPort};
    std::optional<RunningProgram> program;
};

} // namespace

TEST_F(AlarmProof, ACrossedLimitIsShownSentSwitchedAcknowledgedAndProvedAfterARestart)
{
    MailServer server;
    ServeModem("\r\n+CMGS: 1\r\n\r\nOK\r\n");
    ASSERT_NO_FATAL_FAILURE(StartWithHorn());
    ASSERT_NO_FATAL_FAILURE(SetUpActions(server.Port()));
    ASSERT_FALSE(FindOpenView<AlarmOnlineView>() || plant.Coil(HornCoil));

    plant.SetHolding(0, {7});
    ASSERT_TRUE(Await([] { return FindOpenView<AlarmOnlineView>() != nullptr; }));
    EXPECT_TRUE(Await([this] { return plant.Coil(HornCoil); }));
    ASSERT_TRUE(AwaitActionRecords(2));
    const MailServer::Mail mail = server.NextMail();
    EXPECT_EQ(mail.recipients, QStringList{"foreman@plant.test"});
    EXPECT_THAT(mail.content.toStdString(), MatchesRegex(".*Subject: Boiler.*Come at once.*Demo.*7\\.0+ Limit: 3.*"));
    EXPECT_THAT(modem.Received().toStdString(),
                MatchesRegex(".*AT.CMGS=\"0170111111\"\r\nDemo: 001 .*7\\.0+ Limit: 3.*Call.back\x1A.*"));

    // An alarm's own mail has no attachment; a script's has, and is queued like this.
    WriteTestFile(TestPath("report.txt"), "Pressure 7");
    Connected<AutomaticActions>().AddEmail(
        {.recipients = {"a@plant.test"}, .body = "Report", .attachments = {TestPath("report.txt")}, .origin = "Shift"});
    ASSERT_TRUE(AwaitActionRecords(3));
    EXPECT_THAT(server.NextMail().content.toStdString(), MatchesRegex(".*filename=\"report.txt\".*UHJlc3N1cmUgNw==.*"));

    ASSERT_NO_FATAL_FAILURE(Acknowledge("Valve shut"));
    EXPECT_TRUE(Await([this] { return !plant.Coil(HornCoil); }));
    plant.SetHolding(0, {0});
    ASSERT_TRUE(AwaitScans());

    ASSERT_NO_FATAL_FAILURE(CloseProject());
    Start();
    ScriptedPrompts user;
    user.answers = {REQ_YES};
    EXPECT_THAT(RowsOf(Cmd::ProjectAlarmLog, {7, 8, 11}), Contains(MatchesRegex("Too high;.+;Valve shut")));
    EXPECT_THAT(ActionLogRows(), UnorderedElementsAre(MatchesRegex("Demo;Email;Sent;Come at once.*"),
                                                      MatchesRegex("Demo;SMS;Sent;Demo: 001 .* --> 0170111111"),
                                                      "Shift;Email;Sent;Report"));
    EXPECT_EQ(user.shown, QStringList{"Select display of alarms"});
    EXPECT_EQ(program->project->settings.alarms.Action(3).text, "Call back");
}

TEST_F(AlarmProof, ScansGoOnWhileServerAndModemHangAndTheLastTryIsLogged)
{
    TcpPeer server;
    ServeModem({});
    ASSERT_NO_FATAL_FAILURE(StartWithHorn());
    ASSERT_NO_FATAL_FAILURE(SetUpActions(server.Port()));

    plant.SetHolding(0, {7});
    ASSERT_TRUE(Await([this] { return modem.Received().contains(EndOfSms); }));
    ASSERT_TRUE(server.Accept());
    EXPECT_TRUE(AwaitScans());
    EXPECT_TRUE(Await([this] { return plant.Coil(HornCoil); }));
    EXPECT_FALSE(ReadActionLog(GetActionLogFileName(GetLocalTimeSeconds()))) << "both are still waited for";

    // The second try of the SMS finds no modem at all.
    platform::SetSerialDevicePath(ModemPort, TestPath("unplugged"));
    modem.Write("\r\nERROR\r\n");
    for (int retry = 0; retry < 2; ++retry) {
        server.Disconnect();
        ASSERT_TRUE(server.Accept());
    }
    server.Disconnect();

    ASSERT_TRUE(AwaitActionRecords(2));
    ScriptedPrompts user;
    EXPECT_THAT(ActionLogRows(), UnorderedElementsAre("Demo;Email;Error: Server connection failed;127.0.0.1",
                                                      "Demo;SMS;Error;SMS GSM OPEN ERROR"));
    EXPECT_TRUE(Await([] { return std::ranges::count(LoggedMessageKinds(), MessageKind::EmailError) == 1; }));
    EXPECT_THAT(LoggedMessageKinds(), Contains(MessageKind::SmsError));
}

TEST_F(AlarmProof, AnSmsThatWaitsForItsModemOutlastsTheEndOfTheProgram)
{
    Start();
    ChangeSettings([](BaseConfigInfo& settings) {
        settings.sms.active = true;
        settings.sms.port = ModemPort;
    });
    AlarmActionInfo sms;
    sms.type = ALARM_ACTION_SMS;
    sms.text = "Come at once";
    sms.smsNumbers.front() = "0170111111";
    TheAlarmActionQueue().Add(sms, {});
    const QString kept = GetProgramPath(ProgramPath::KeptSms);
    EXPECT_TRUE(Await([&] { return ReadTestFile(kept).contains(sms.text.toUtf8()); }));
    program.reset();
    EXPECT_TRUE(ReadTestFile(kept).contains(sms.text.toUtf8()));
}
