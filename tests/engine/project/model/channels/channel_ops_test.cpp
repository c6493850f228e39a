#include "engine/project/model/channels/channel_ops.h"

#include "engine/project/model/channels/alarm_names.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

TEST(ChannelOps, FormulaIsUpperCasedOutsideQuotes)
{
    Channel channel;
    EXPECT_EQ(ChangeMathString(channel, R"(x1*v("aB")+zü)"), 13);
    EXPECT_EQ(channel.settings.formula, R"(X1*V("aB")+ZÜ)");
    EXPECT_EQ(ChangeMathString(channel, ""), 0);
    EXPECT_TRUE(channel.settings.formula.isEmpty());
}

TEST(ChannelOps, NumberFormatSelectsItsFlag)
{
    Channel channel;
    for (int format = 0; format <= 5; ++format) {
        channel.settings.numberFormat = static_cast<NumberFormat>(format);
        EXPECT_EQ(GetFormatFlags(channel), 0x100 << format);
    }
}

TEST(ChannelOps, MostImportantActiveLevelGivesTheColour)
{
    Channel channel;
    channel.settings.color = 100;
    for (int level = 0; level < AlarmLevelCount; ++level)
        channel.settings.levels[level].colour = level;
    const auto shown = [&](int level) {
        const AlarmColor result = GetAlarmColor(channel, level);
        return std::tuple(static_cast<int>(result.color), result.active, result.ackState);
    };

    channel.run.levels[7].ackState = AckState::Unacknowledged;
    EXPECT_EQ(shown(-1), std::tuple(100, false, AckState::Unacknowledged));

    for (const int level : {1, 4}) {
        channel.run.levels[level].active = true;
        channel.run.levels[level].ackState = AckState::Acknowledged;
    }
    EXPECT_EQ(shown(-1), std::tuple(4, true, AckState::Acknowledged));
    EXPECT_EQ(shown(1), std::tuple(1, true, AckState::Acknowledged));
    EXPECT_EQ(shown(2), std::tuple(100, false, AckState::None));
    channel.settings.levels[4].priority = channel.settings.levels[1].priority;
    EXPECT_EQ(shown(11), std::tuple(1, true, AckState::Acknowledged));

    EXPECT_EQ(GetStatusColor(channel, 0x23, 99), 1u);
    EXPECT_EQ(GetStatusColor(channel, 0x0F, 99), 99u);
    EXPECT_EQ(GetStatusColor(channel, 0xF0, 99), 99u);
}

TEST(ChannelOps, NamesItsDeviceAndSource)
{
    const auto project = MakeTestProject(3);
    const Channel& math = AddTestMathChannel(*project, "1", MathSaveDeviceType);
    EXPECT_EQ(GetDeviceName(project->channels[0]), "MODBUS - 1");
    EXPECT_FALSE(IsInputAvailable(project->channels[0]));

    GetDevice(AddTestDevice(2)).comment = "Kiln";
    EXPECT_EQ(GetDeviceName(project->channels[0]), "Kiln");
    EXPECT_TRUE(IsInputAvailable(project->channels[1]));
    EXPECT_FALSE(IsInputAvailable(project->channels[2]));

    EXPECT_EQ(GetDeviceName(math), "");
    EXPECT_EQ(GetSourceName(math), "MATHSAVE");
    EXPECT_TRUE(IsInputAvailable(math));
    EXPECT_FALSE(WantsGraphicOutput(math));
}

TEST(ChannelOps, ActionFlagsFollowTheActions)
{
    const auto project = MakeTestProject(1);
    AlarmActionInfo message;
    message.type = ALARM_ACTION_MESSAGE;
    AlarmLevelSettings& level = project->channels[0].settings.levels[2];
    level.flags.Set({ALARM_FLAG_LOG, ALARM_FLAG_HAS_OUTPUT});
    level.actions = {0, -3, 77, 0, AddAlarmAction(project->settings.alarms, message)};

    UpdateLevelActionFlags(project->channels[0], *project, 2);
    EXPECT_EQ(level.flags.Raw(), 0x5u);
}

TEST(ChannelOps, AlarmIsNamedForItsTypeAndLevel)
{
    Channel channel;
    channel.settings.levels[2].type = ALARM_TYPE_H_OFL;
    EXPECT_EQ(FormatAlarmName(channel, 2), "HO3");
    channel.run.levels[2].latchedType = ALARM_TYPE_DH;
    EXPECT_EQ(FormatAlarmName(channel, 2), "DH3");

    EXPECT_EQ(FormatAlarmName(channel, DeviceAlarmLevel), "E 9");
    channel.run.deviceAlarm = DeviceAlarmCode::ExtraLow;
    EXPECT_EQ(FormatAlarmName(channel, DeviceAlarmLevel, 1), "XLE2");

    SetBufferSelection(channel, true);
    EXPECT_EQ(FormatAlarmName(channel, LowerBandLevel), "L11");
    EXPECT_EQ(AlarmTypeListText(static_cast<AlarmType>(-1)), "");
}
