#include "support/scripted_prompts.h"
#include "support/test_project.h"
#include "toolkit/menus/command_registry.h"
#include "workbench/groups/group_manager.h"

#include <QLineEdit>
#include <QTest>
#include <gtest/gtest.h>

namespace {

/// Channel 2 is in both groups, channel 4 in none.
class GroupTree : public testing::Test {
protected:
    GroupTree()
    {
        ChannelGroup& root = project->settings.groups.emplace(ChannelGroup{"All", {}, {}, {}});
        root.children.push_back({"Boiler", {}, {0b0011}, {}});
        root.children.push_back({"Pump", {}, {0b0110}, {}});
    }

    static void Show(GroupManager& tree)
    {
        tree.Fill();
        tree.expandAll();
        tree.resize(300, 400);
        tree.show();
    }
    static QPoint Middle(GroupManager& tree, QTreeWidgetItem* item) { return tree.visualItemRect(item).center(); }

    std::shared_ptr<CProject> project = MakeTestProject(4);
};

TEST_F(GroupTree, TicksFollowAChannelIntoAllItsGroups)
{
    GroupManager tree(*project, GroupTreeKind::Selecting);
    Show(tree);
    QTreeWidgetItem* root = tree.topLevelItem(0);
    EXPECT_EQ(root->child(0)->child(1)->text(0), "2   Tag 2");
    EXPECT_TRUE(tree.GetSelectedChannels(true).empty());

    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.CheckBoxRect(root->child(0)->child(1)).center());
    EXPECT_EQ(tree.GetSelectedChannels(), (std::vector{0, 2}));
    EXPECT_EQ(XTreeCtrl::GetCheckState(root->child(1)), TreeCheck::Mixed);

    EXPECT_FALSE(tree.SelectItemByPath("pump"));
    EXPECT_TRUE(tree.SelectItemByPath("Pump"));
    EXPECT_EQ(tree.GetSelectedItemPath(), "Pump");
    EXPECT_EQ(tree.GetSelectedChannels(), (std::vector{1, 2}));

    tree.CheckChannels(std::vector{0, 3});
    EXPECT_EQ(tree.GetSelectedChannels(), (std::vector{0, 3}));
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, Middle(tree, root));
    EXPECT_EQ(tree.GetSelectedChannels().size(), 4);

    tree.CheckChannels(std::vector{0});
    QTest::keyClick(&tree, Qt::Key_A, Qt::ControlModifier);
    EXPECT_EQ(tree.GetSelectedChannels().size(), 4);
}

TEST_F(GroupTree, AStoredChoiceOfAllChannelsBringsBackAll)
{
    GroupManager tree(*project, GroupTreeKind::Selecting);
    Show(tree);
    QTreeWidgetItem* root = tree.topLevelItem(0);
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, Middle(tree, root->child(1)));
    ASSERT_EQ(tree.GetSelectedChannels(), (std::vector{1, 2}));
    tree.FillWithChoice(tree.GetChosenItemPath(), tree.GetSelectedChannels(true));
    EXPECT_EQ(tree.GetSelectedChannels(), (std::vector{1, 2}));

    QTest::mouseClick(tree.viewport(), Qt::LeftButton, {}, tree.CheckBoxRect(tree.topLevelItem(0)).center());
    ASSERT_TRUE(tree.GetSelectedChannels(true).empty());
    tree.FillWithChoice(tree.GetChosenItemPath(), tree.GetSelectedChannels(true));
    EXPECT_EQ(tree.GetSelectedChannels().size(), 4);
}

TEST_F(GroupTree, EditsReachTheProjectWhenSaved)
{
    GroupManager tree(*project, GroupTreeKind::Editing);
    Show(tree);
    ScriptedPrompts prompts;
    const auto run = [&](CommandId id) { return TheCommandRegistry().Execute(id, &tree.Commands()); };
    EXPECT_FALSE(run(GroupManager::RemoveGroup)) << "the root stays";
    prompts.inputs = {"Air", "2-4", "4,1", "3"};
    for (const CommandId id : {GroupManager::InsertGroup, GroupManager::InsertChannels, GroupManager::InsertChannels,
                               GroupManager::RemoveChannels}) {
        ASSERT_TRUE(run(id));
        ASSERT_TRUE(tree.SelectItemByPath("Air"));
    }
    run(GroupManager::Rename);
    auto* editor = tree.findChild<QLineEdit*>();
    QTest::keyClicks(editor, "Zone");
    QTest::keyClick(editor, Qt::Key_Return);
    ASSERT_TRUE(QTest::qWaitFor([&] { return tree.topLevelItem(0)->child(2)->text(0) == "Zone"; }));

    // Moving: the pump takes channel 1, and refuses channel 2, which it has.
    QTreeWidgetItem* boiler = tree.topLevelItem(0)->child(0);
    QTreeWidgetItem* pump = tree.topLevelItem(0)->child(1);
    EXPECT_FALSE(tree.MoveAndDelete(pump, boiler->child(1)));
    EXPECT_TRUE(tree.MoveAndDelete(pump, boiler->child(0)));

    tree.SaveToProject();
    QStringList saved;
    for (const ChannelGroup& group : project->settings.groups->children)
        saved << group.name + u' ' + QString::number(group.members.at(0), 2);
    EXPECT_EQ(saved, (QStringList{"Boiler 10", "Pump 111", "Zone 1011"}));
    EXPECT_TRUE(tree.modified);
}

} // namespace
