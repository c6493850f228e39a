#include "engine/project/groups/channel_groups.h"
#include "engine/project/groups/channel_removal.h"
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

    RemapGroupChannels(b, 7, 3, 2);
    EXPECT_EQ(BitsToIntList(b.members, 8), (Positions{1, 6}));
    RemapGroupChannels(b, 5, 1, -2);
    EXPECT_EQ(BitsToIntList(b.members, 8), Positions{4});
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

    project->channels.Insert(2, {});
    ShiftChannelReferences(*project, 3, 1);
    EXPECT_EQ(levels[0].valueText + levels[0].delayText, "M2X4");
    EXPECT_EQ(levels[1].extendedDelay.eventChannelIndex, 3);
    EXPECT_EQ(GetGroupChannels(*project, ""), (Positions{0, 1, 3}));
}
