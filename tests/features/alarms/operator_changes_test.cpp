#include "features/alarms/operator_changes.h"

#include "engine/project/model/channels/alarm_values.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

TEST(OperatorChanges, AViewWhoseServerIsNotReachedKeepsShowingTheServersLimits)
{
    const std::shared_ptr<CProject> view = MakeTestProject();
    view->settings.origin = ProjectOrigin::RemoteView;
    const AlarmLevelSettings& level = SetTestAlarm(view->channels[0], 0, ALARM_TYPE_H, "10");
    ScriptedPrompts user;
    AlarmBlockChanges changes;
    changes[0].valueText = "12";
    changes[0].type = ALARM_TYPE_L;
    EXPECT_TRUE(ApplyOperatorAlarmChanges(*view, std::array{1, 2}, changes));
    EXPECT_EQ(level.valueText, "10");
    EXPECT_EQ(level.type, ALARM_TYPE_H);
    EXPECT_EQ(user.shown, QStringList{"Operation failed!"});
}

TEST(OperatorChanges, ALevelWhoseChannelIsGoneIsNotSwitchedOnWithoutAnotherLimit)
{
    const std::shared_ptr<CProject> project = MakeTestProject();
    Channel& channel = project->channels[0];
    AlarmLevelSettings& level = SetTestAlarm(channel, 0, ALARM_TYPE_H, "M0");
    level.enabled = false;
    ResolveAlarmReferences(channel, *project);
    AlarmBlockChanges changes;
    changes[0].enabled = true;
    EXPECT_FALSE(ApplyOperatorAlarmChanges(*project, std::array{1}, changes));
    EXPECT_FALSE(level.enabled);
    changes[0].valueText = "12";
    EXPECT_TRUE(ApplyOperatorAlarmChanges(*project, std::array{1}, changes));
    EXPECT_TRUE(level.enabled);
}
