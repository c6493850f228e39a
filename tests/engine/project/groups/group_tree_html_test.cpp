#include "engine/project/groups/group_tree_html.h"
#include "support/test_project.h"

#include <gmock/gmock.h>

TEST(GroupTreeHtml, NestsTheGroupsAndLetsNoNameBecomeMarkupOrScript)
{
    const auto project = MakeTestProject();
    AddTestMathChannel(*project, "1");
    project->channels[1].settings.inputName = "<b>";
    ChannelGroup& hall = project->settings.groups.emplace().children.emplace_back();
    hall.name = "Hall";
    ChannelGroup& oven = hall.children.emplace_back();
    oven.name = "');x(\"";
    oven.members = AllocBitBuffer(4);
    SetBit(oven.members, 1);
    SetBit(oven.members, 3);

    EXPECT_EQ(
        BuildGroupTreeHtml(*project, {"g", "c", "Pick", "P"}),
        "<li class='g'><a href=\"javascript:void(0)\" onclick=\"Pick('P#0Hall');\"> Hall</a>\r\n<ul>\r\n"
        "<li class='g'><a href=\"javascript:void(0)\" onclick=\"Pick('P#0Hall&#36;\\');x(&quot;');\"> ');x(&quot;</a>\r\n<ul>\r\n"
        "<li class='c' onclick=\"Pick('P!2');\"><a href=\"javascript:void(0)\" onclick=\"Pick('P!2');\"> 2 &lt;b&gt;</a>\r\n</li>\r\n"
        "<li class='c' onclick=\"Pick('P!4');\"><a href=\"javascript:void(0)\" onclick=\"Pick('P!4');\"> 4 MATH</a>\r\n</li>\r\n"
        "</ul>\r\n</li>\r\n</ul>\r\n</li>\r\n");
}
