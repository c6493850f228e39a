#include "features/remote/server/alarm_work.h"

#include "engine/project/change/project_copy.h"
#include "support/alarm_rig.h"

#include <gtest/gtest.h>

TEST(RemoteAlarmWork, AChangedLimitReachesTheOpenConfigurationToo)
{
    AlarmRig rig;
    rig.Arm(2, 0, ALARM_TYPE_H, "10");
    const std::shared_ptr<CProject> edited = CreateCopy(*rig.project);
    AlarmLevelSettings& shown = edited->channels.Find(2)->settings.levels[0];
    shown.hysteresis = 3; // not saved yet

    AlarmWork work;
    work.AddCommand({.projectGuid = rig.project->settings.guid, .channelNumber = 2, .value = "12.5"});
    work.RunNext();
    EXPECT_EQ(rig.project->channels.Find(2)->settings.levels[0].valueText, "12.5");
    EXPECT_EQ(shown.valueText, "12.5");
    EXPECT_EQ(shown.hysteresis, 3);
}
