#include "engine/project/model/channels/project_channels.h"

#include "engine/devices/table/device_types.h"
#include "engine/project/model/channels/default_colors.h"
#include "engine/settings/program/base_config_info.h"
#include "engine/settings/program/settings.h"
#include "support/scripted_prompts.h"
#include "support/test_project.h"

#include <gtest/gtest.h>

namespace {

std::vector<int> Numbers(const std::vector<Channel*>& channels)
{
    std::vector<int> numbers;
    for (const Channel* channel : channels)
        numbers.push_back(channel->number);
    return numbers;
}

std::shared_ptr<CProject> ProjectSortedByTags(const QStringList& tags)
{
    ChangeSettings([](BaseConfigInfo& settings) { settings.display.channelSortMode = ChannelSortMode::ByTag; });
    const auto project = MakeTestProject(0);
    for (const QString& tag : tags)
        AddTestChannel(*project).settings.tag = tag;
    return project;
}

} // namespace

TEST(ProjectChannels, NewChannelTakesTheFirstUsableDeviceAndTheNextColour)
{
    GetDevice(AddTestDevice(4, {DeviceType::MODBUS, 1})).active = false;
    AddTestDevice(0, {DeviceType::MODBUS, 2});
    AddTestDevice(4, {DeviceType::MODBUS, 3});
    const auto project = MakeProject();

    const Channel& first = AddChannel(*project);
    EXPECT_EQ(first.number, 1);
    EXPECT_EQ(first.settings.specifier, 3);
    EXPECT_EQ(first.run.deviceIndex, 2);
    EXPECT_EQ(first.settings.display.Raw(), 15u);
    EXPECT_EQ(first.settings.levels[10].priority, 11);
    EXPECT_EQ(first.settings.color, 0x00C000u);
    EXPECT_EQ(AddChannel(*project).settings.color, 0xFF0000u);
}

TEST(ProjectChannels, ColourListSuitsTheBackground)
{
    constexpr int ColorCount = 46;
    const auto takeAll = [] {
        std::vector<Color> colors(ColorCount);
        std::ranges::generate(colors, TakeNextChannelColor);
        return colors;
    };
    BuildDefaultColorList(49);
    std::vector<Color> colors = takeAll();
    EXPECT_EQ(std::tuple(colors[10], colors[22], colors[34]), std::tuple(0xFFC8C8u, 0xE1AAAAu, 0xC38C8Cu));

    BuildDefaultColorList(50);
    colors = takeAll();
    EXPECT_EQ(std::tuple(colors[10], colors[22], colors[34]), std::tuple(0xBF8888u, 0xDDA6A6u, 0xFBC4C4u));
    EXPECT_EQ(TakeNextChannelColor(), 0x00C000u);
}

TEST(ProjectChannels, InsertingAndRemovingRenumbersWithoutMovingChannels)
{
    const auto project = MakeTestProject(3);
    const Channel* last = GetChannel(*project, 3);

    EXPECT_EQ(InsertChannelBefore(*project, project->channels[0]).number, 1);
    EXPECT_EQ(GetChannel(*project, 4), last);
    EXPECT_EQ(last->number, 4);
    EXPECT_EQ(FindChannelById(*project, 3), last);
    EXPECT_EQ(FindChannelByAddress(*project, DeviceType::MODBUS, 1, "3"), last);
    EXPECT_EQ(FindChannelByAddress(*project, DeviceType::MODBUS, 2, "3"), nullptr);

    project->channels.Remove(1, 2);
    EXPECT_EQ(last->number, 2);
    EXPECT_EQ(GetChannel(*project, 0), nullptr);
    EXPECT_EQ(GetChannel(*project, 3), nullptr);
    EXPECT_EQ(GetNextChannelId(*project), 4);
    EXPECT_EQ(GetNextChannelId(*MakeProject()), 1);

    std::vector positions{0, 7, 1, 2, -1};
    ValidateChannelNumbers(*project, positions);
    EXPECT_EQ(positions, (std::vector{0, 1}));
}

TEST(ProjectChannels, TagOrderIsStableAndByBytes)
{
    const auto project = ProjectSortedByTags({"B", "a", "A", "B", "Ä", "€"});
    std::vector<Channel*> oneByOne;
    for (Channel& channel : project->channels)
        AddChannelSorted(oneByOne, &channel);
    AddChannelSorted(oneByOne, nullptr);

    EXPECT_EQ(Numbers(oneByOne), (std::vector{3, 1, 4, 2, 6, 5}));
    EXPECT_EQ(SortedChannels(*project), oneByOne);
    EXPECT_EQ(ChannelChoiceLines(*project, std::vector{3, 9, 1}), (QStringList{"  1: B", "  3: A"}));
}

TEST(ProjectChannels, UserChoosesAmongASubset)
{
    const auto project = ProjectSortedByTags({"Top", "Left", "Bottom"});
    project->channels[0].settings.comment = "zone 1";
    ScriptedPrompts prompts;
    prompts.choices = {0};

    EXPECT_EQ(SelectChannels(*project, {}, BitBuffer{0b101}, 1), GetChannel(*project, 3));
    EXPECT_EQ(prompts.choicePrompts[0].caption, "Select channel");
    EXPECT_EQ(prompts.choicePrompts[0].entries, (QStringList{"  3: Bottom ", "  1: Top zone 1"}));
    EXPECT_EQ(prompts.choicePrompts[0].preselected, 1);
    EXPECT_EQ(SelectChannels(*project), nullptr);
}

TEST(ProjectChannels, FormulaReferencesFollowTheirChannels)
{
    const QString longest = "X9" + QString("+1").repeated(249);
    const struct {
        QString formula;
        int first;
        int difference;
        QString expected;
        bool succeeds = true;
    } cases[] = {
        {"X2+X3*M10", 3, 1, "X2+X4*M11"},
        {"RX(2,4)+RM( 9, 10)", 3, 1, "RX(2,5)+RM(10,11)"},
        {"MAX(X9,ZX9)+SM60S(N3)", 1, 1, "MAX(X10,ZX10)+SM60S(N4)"},
        {"X3+Y10", 3, -1, "X2+Y9 "},
        {"V(\"X3 RX(3,4)\")+X3", 1, 1, "V(\"X3 RX(3,4)\")+X4"},
        {"TR10_1H+R10+U10", 2, -1, "TR9_1H+R10+U10"},
        {"X1+X5", 1, -1, "X0+X4", false},
        {longest, 1, 1, longest, false},
    };
    for (const auto& each : cases) {
        const auto project = MakeTestProject(0);
        SCOPED_TRACE(each.formula.toStdString());
        Channel& channel = AddTestMathChannel(*project, each.formula);
        Channel& unused = AddTestMathChannel(*project, each.formula);
        unused.settings.options.Clear(ChannelOption::MathOn);

        for (Channel* shifted : {&channel, &unused})
            EXPECT_EQ(ShiftFormulaChannelNumbers(*shifted, each.first, each.difference), each.succeeds);
        EXPECT_EQ(channel.settings.formula, each.expected);
        EXPECT_EQ(unused.settings.formula, each.expected);
    }
}

TEST(ProjectChannels, InputsMatchOnlyOnTheSameIdentifiedDevice)
{
    const auto own = MakeTestProject(3);
    const auto other = MakeTestProject(2);
    const auto matches = [&](int position) {
        return HasMatchingInput(*own, own->channels[position], *other, other->channels[0]);
    };
    EXPECT_FALSE(matches(1));
    own->scanDevices.emplace_back().identification = "Recorder 17";
    other->scanDevices.emplace_back().identification = "Recorder 18";
    EXPECT_FALSE(matches(1));
    other->scanDevices[0].identification = "Recorder 17";
    EXPECT_TRUE(matches(1));
    EXPECT_FALSE(matches(2));
}
