#include "features/alarms/operator_changes.h"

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
