#include "toolkit/trees/tree_paths.h"

#include <QTreeWidget>
#include <gtest/gtest.h>

TEST(TreePaths, LeadToTheirItems)
{
    QTreeWidget tree;
    new QTreeWidgetItem(&tree, {"Other"});
    auto* plant = new QTreeWidgetItem(&tree, {"Plant"});
    auto* oven = new QTreeWidgetItem(new QTreeWidgetItem(plant, {"Hall"}), {"Oven"});

    EXPECT_EQ(GetTreeItemPath(oven, '/', true), "Plant/Hall/Oven");
    EXPECT_EQ(GetTreeItemPath(oven, '/', false), "Plant/Hall");
    EXPECT_EQ(FindTreeItemByPath(tree, "PLANT\thall\tOven"), oven);
    EXPECT_EQ(FindTreeItemByPath(tree, "Plant\tOven"), nullptr);
    EXPECT_EQ(FindTreeItemByPath(tree, ""), nullptr);
    EXPECT_EQ(GetTopLevelItem(oven), plant);
    ExpandItemAndParents(oven);
    EXPECT_TRUE(plant->isExpanded());
}
