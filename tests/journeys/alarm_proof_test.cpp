#include "acquisition/manager/da_manager.h"
#include "alarms/logs/action_log_file.h"
#include "automation/command_queue.h"
#include "common/time/clock.h"
#include "config/program/settings.h"
#include "project/model/channels/channel_ops.h"
#include "support/mail_server.h"
#include "support/scripted_prompts.h"
#include "support/ui/running_program.h"
#include "ui/toolkit/lists/x_list_view.h"

#include <gtest/gtest.h>

namespace {

constexpr int Patience = 60000;

XListCtrl& OpenList(CommandId id)
{
    RunCommand(id);
    return dynamic_cast<XListView&>(*AllViews().back()).List();
}

void MailTheFirstAlarm(CProject& project, const MailServer& server)
{
    ChangeSettings([&](BaseConfigInfo& settings) {
        settings.email.enabled = true;
        settings.email.server = "127.0.0.1";
        settings.email.port = server.Port();
        settings.email.sender = "zelk@plant.test";
    });
    AlarmActionInfo mail;
    mail.type = ALARM_ACTION_EMAIL;
    mail.text = "Come at once";
    mail.recipient1 = "foreman@plant.test";
    Channel& channel = *project.channels.Find(1);
    channel.settings.levels[0].actions[1] = AddAlarmAction(project.settings.alarms, mail);
    UpdateLevelActionFlags(channel, project, 0);
}

void RaiseMailAndAcknowledge()
{
    MailServer server;
    const RunningProgram program;
    ASSERT_TRUE(QTest::qWaitFor([&] { return program.project->run.scanCount > 3; }, Patience));
    ScriptedPrompts user;
    user.answers = {REQ_CONFIRMED};
    ASSERT_TRUE(RunCommand(Cmd::Stop));
    MailTheFirstAlarm(*program.project, server);
    user.answers = {REQ_CONFIRMED};
    ASSERT_EQ(TheDAManager().Start({.project = program.project.get()}), StartResult::Started);

    ASSERT_TRUE(QTest::qWaitFor([] { return ReadActionLog(GetActionLogFileName(GetLocalTimeSeconds())).has_value(); },
                                Patience));
    EXPECT_EQ(server.NextMail().recipients, QStringList{"foreman@plant.test"});

    XListCtrl& online = OpenList(Cmd::AlarmWindow);
    ASSERT_TRUE(QTest::qWaitFor([&] { return online.GetItemCount() == 1; }, Patience));
    user.inputs = {"Valve shut"};
    QTest::mouseClick(online.viewport(), Qt::LeftButton, {}, online.GetCellRect(0, 0).center());
    // The queue outlives the program in this process, and must hold nothing for the next one.
    ASSERT_TRUE(QTest::qWaitFor([] { return TheCommandQueue().IsEmpty(); }, Patience));
}

} // namespace

TEST(AlarmProof, AnAlarmItsMailAndItsAcknowledgementAreShownAfterARestart)
{
    ASSERT_NO_FATAL_FAILURE(RaiseMailAndAcknowledge());

    const RunningProgram program;
    ScriptedPrompts user;
    user.answers = {REQ_YES};
    const XListCtrl& history = OpenList(Cmd::ProjectAlarmLog);
    QStringList acknowledged;
    for (int row = 0; row < history.GetItemCount(); ++row) {
        if (!history.GetCellText(row, 8).isEmpty())
            acknowledged += history.GetCellText(row, 7) + ": " + history.GetCellText(row, 11);
    }
    EXPECT_TRUE(acknowledged.contains("Too high: Valve shut"));

    const XListCtrl& actions = OpenList(Cmd::AlarmActionLog);
    EXPECT_EQ(actions.GetCellText(0, 1) + actions.GetCellText(0, 2) + actions.GetCellText(0, 3), "DemoEmailSent");
    EXPECT_TRUE(actions.GetCellText(0, 4).startsWith("Come at once"));
    EXPECT_EQ(user.shown, QStringList{"Select display of alarms"});
}
