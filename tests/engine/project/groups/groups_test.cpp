#include "engine/project/groups/channel_groups.h"
#include "engine/project/groups/channel_removal.h"
#include "support/scripted_prompts.h"
#include "support/test_clock.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

using Positions = std::vector<int>;

TEST(ChannelGroups, BuildingAndFinding)
{
    const auto project = MakeTestProject(5);
    EXPECT_FALSE(SetGroupChannels(*project, "", {}));
    EXPECT_FALSE(project->settings.groups);
    ChannelGroup& b = FindOrCreateGroup(*project, "A\tB");
    EXPECT_TRUE(HasChannelGroups(*project));
    EXPECT_EQ(FindGroupByPath(*project, "A\tB"), &b);
    EXPECT_EQ(&FindOrCreateGroup(*project, "a"), FindGroupByPath(*project, "A"));
    EXPECT_EQ(FindGroupByPath(*project, "a"), nullptr);
    const QString longName(30, 'x');
    EXPECT_EQ(&FindOrCreateGroup(*project, longName), &FindOrCreateGroup(*project, longName));

    FindOrCreateGroup(*project, "C", &b);
    SetGroupChannels(*project, "A\tB", Positions{4, 1, 5, -1});
    SetGroupChannels(*project, "A\tB\tC", Positions{0, 1});
    EXPECT_EQ(GetGroupChannels(*project, "A$B"), (Positions{1, 4, 0}));
    EXPECT_EQ(GetGroupChannels(*project, "A$X"), Positions{});
}

TEST(ChannelRemoval, RenumbersWhatRefersToChannels)
{
    const auto project = MakeTestProject(10);
    const Channel& kept = AddTestMathChannel(*project, "MAX(X3,X10)+RXMAX(3,5)+\"X3\"+X99");
    const Channel& broken = AddTestMathChannel(*project, "ZX2");
    SetGroupChannels(*project, "", Positions{0, 1, 2, 3});
    auto& levels = project->channels[0].settings.levels;
    levels[0].valueText = "M3";
    levels[0].delayText = "X4";
    levels[1].valueText = "X2";
    levels[2].valueText = "U3";
    levels[0].extendedDelay = {.useEventControl = true, .eventChannelIndex = 1};
    levels[1].extendedDelay = {.useEventControl = true, .eventChannelIndex = 3};

    EXPECT_EQ(RemoveMarkedChannels(*project, {0, 1}), Positions{11});
    EXPECT_EQ(kept.settings.formula, "MAX(X2,X9 )+RXMAX(2,4)+\"X3\"+X99");
    EXPECT_EQ(broken.settings.formula, "ZX0");
    EXPECT_EQ(GetGroupChannels(*project, ""), (Positions{0, 1, 2}));
    EXPECT_EQ(levels[0].valueText + levels[0].delayText + levels[1].valueText + levels[2].valueText, "M2X3X0U3");
    EXPECT_FALSE(levels[0].extendedDelay.useEventControl);
    EXPECT_EQ(levels[1].extendedDelay.eventChannelIndex, 2);
    EXPECT_EQ(project->layout.order.size(), 9u);

    EXPECT_TRUE(InsertProjectChannels(*project, 2, 1, [](int) { return Channel(); }));
    EXPECT_EQ(levels[0].valueText + levels[0].delayText, "M2X4");
    EXPECT_EQ(levels[1].extendedDelay.eventChannelIndex, 3);
    EXPECT_EQ(GetGroupChannels(*project, ""), (Positions{0, 1, 3}));
}

TEST(ChannelRemoval, ManyChannelsAtOnceLeaveTheSameAsOneByOne)
{
    const auto edited = [](int atOnce) {
        constexpr int Changes = 60;
        const auto project = MakeTestProject(100);
        for (Channel& channel : project->channels) {
            const int other = channel.number * 7 % 100 + 1;
            ChangeMathString(channel, QString("X%1+M%2").arg(other).arg(channel.number));
            SetTestAlarm(channel, 0, ALARM_TYPE_H, QString("M%1").arg(other)).extendedDelay = {
                .useEventControl = true, .eventChannelIndex = other - 1};
        }
        SetGroupChannels(*project, "", Positions{1, 50, 99});
        for (int done = 0; done < Changes; done += atOnce)
            InsertProjectChannels(*project, 10, atOnce, [](int) { return Channel(); });
        for (int done = 0; done < Changes; done += atOnce) {
            std::vector<std::uint8_t> marks(project->channels.Count());
            for (int each = done; each < done + atOnce; ++each)
                marks[2 * (Changes - each)] = 1;
            RemoveMarkedChannels(*project, marks);
        }
        QStringList texts;
        for (const Channel& channel : project->channels) {
            const AlarmLevelSettings& level = channel.settings.levels[0];
            texts << QString("%1 %2 %3 %4 %5 %6")
                         .arg(channel.number)
                         .arg(channel.settings.tag, channel.settings.formula, level.valueText)
                         .arg(level.extendedDelay.eventChannelIndex)
                         .arg(level.extendedDelay.useEventControl);
        }
        for (const int position : GetGroupChannels(*project, ""))
            texts << QString::number(position);
        return texts.join('\n').toStdString();
    };
    EXPECT_EQ(edited(60), edited(1));
}

TEST(ChannelRemoval, ACancelledInsertionChangesNothing)
{
    struct ImpatientUser : ScriptedPrompts {
        void PaintWindows(bool) override
        {
            clock.Advance(2);
            ++paints;
        }
        TestClock clock;
        std::atomic<int> paints = 0;
    } user;
    user.cancelAtPercent = 0;
    const auto project = MakeTestProject(3);
    project->channels[2].settings.formula = "X1";
    const auto make = [&user](int) {
        while (user.paints < 3)
            QThread::msleep(1);
        return Channel();
    };
    EXPECT_THROW(InsertProjectChannels(*project, 0, 50, make, {}), WorkCancelled);
    EXPECT_EQ(user.progressCaptions, QStringList("Inserting channels..."));
    EXPECT_EQ(project->channels.Count(), 3);
    EXPECT_EQ(project->channels[2].settings.formula, "X1");
}
