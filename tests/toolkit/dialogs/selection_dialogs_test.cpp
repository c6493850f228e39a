#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/multi_input_dialog.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/dialogs/selection_dialogs.h"
#include "toolkit/dialogs/x_tree_select.h"
#include "toolkit/trees/tree_helpers.h"

#include <QTest>

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<std::uint8_t>;

std::vector<XTreeSelectInfo> Entries(const QString& texts)
{
    std::vector<XTreeSelectInfo> entries;
    for (const QString& text : texts.split(' '))
        entries.push_back({.text = text});
    return entries;
}

QString Chosen(const std::vector<XTreeSelectInfo>& entries)
{
    QString texts;
    for (const XTreeSelectInfo& entry : entries)
        texts += entry.flags == XTreeSelectInfo::Chosen ? entry.text : "";
    return texts;
}

QString Outline(const QTreeWidgetItem* parent)
{
    QString outline;
    for (int index = 0; index < parent->childCount(); ++index) {
        const QTreeWidgetItem* item = parent->child(index);
        outline += item->text(0) + (XTreeCtrl::IsItemBold(item) ? "(" + Outline(item) + ")" : QString());
    }
    return outline;
}

void ClickItem(QWidget& dialog, const QString& text, Qt::KeyboardModifiers modifiers = {}, bool onBox = false)
{
    auto& tree = Control<XTreeCtrl>(dialog, XTreeSelect::IdTree);
    tree.expandAll();
    const QTreeWidgetItem* item = tree.findItems(text, Qt::MatchRecursive).at(0);
    const QRect rect = onBox ? tree.CheckBoxRect(item) : tree.visualItemRect(item);
    QTest::mouseClick(tree.viewport(), Qt::LeftButton, modifiers, rect.center());
}

const char* const Nested = "G H #~EOS x #~EOF #~EOS y z #~EOF #~EOS t #~EOF";

TEST(XTreeSelect, BuildsTheNestingAndStopsAtTheEndOfAnIncompleteList)
{
    const std::pair<const char*, const char*> cases[] = {
        {Nested, "G(H(x)yz)t"}, {"#~EOS a b #~EOF c", "ab"}, {"G #~EOS #~EOF #~EOS #~EOF", "G()"},
        {"G #~EOS a", "G(a)"},  {"G H", "G(H())"},
    };
    for (const auto& [list, outline] : cases) {
        auto entries = Entries(list);
        XTreeSelect dialog;
        dialog.entries = &entries;
        dialog.show();
        EXPECT_EQ(Outline(Control<XTreeCtrl>(dialog, XTreeSelect::IdTree).invisibleRootItem()), outline);
    }
}

TEST(XTreeSelect, OnlyLeavesEnableTheButtonsAndAreReturned)
{
    auto entries = Entries(Nested);
    XTreeSelect dialog;
    dialog.entries = &entries;
    dialog.multiSelectionKeys = MultiSelectKey::Control;
    dialog.secondButtonText = "Add";
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        ClickItem(window, "H");
        EXPECT_FALSE(Control(window, IdOk).isEnabled());
        ClickItem(window, "x");
        ClickItem(window, "z", Qt::ControlModifier);
        Click(window, XTreeSelect::IdSecondButton);
    });
    EXPECT_EQ(dialog.DoModal(), XTreeSelect::SecondButtonResult);
    EXPECT_EQ(std::tuple(Chosen(entries), dialog.selectedCount, dialog.index), std::tuple("xz", 2, 7));
}

TEST(XTreeSelect, WithCheckBoxesTheTickedLeavesAreReturned)
{
    auto entries = Entries(Nested);
    XTreeSelect dialog;
    dialog.entries = &entries;
    dialog.checkBoxes = true;
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        ClickItem(window, "t", {}, true);
        EXPECT_TRUE(Control(window, IdOk).isEnabled());
        ClickItem(window, "H", {}, true);
        Click(window, IdOk);
    });
    EXPECT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(Chosen(entries), "xt");
}

TEST(XTreeSelect, ABranchFilledAsItOpensIsChosenFromTheKeyboard)
{
    struct Browser : XTreeSelect {
        void OnInitDialog() override
        {
            XTreeSelect::OnInitDialog();
            Tree().topLevelItem(0)->setChildIndicatorPolicy(QTreeWidgetItem::ShowIndicator);
        }
        void OnItemExpanding(QTreeWidgetItem* item) override
        {
            leaves.push_back({Tree().InsertItemText("late", item), 7});
        }
    } dialog;
    std::vector<XTreeSelectInfo> entries = Entries("G #~EOS #~EOF #~EOS #~EOF");
    dialog.entries = &entries;
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        for (const Qt::Key key : {Qt::Key_Right, Qt::Key_Down, Qt::Key_Return})
            Press(window, key);
    });

    EXPECT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(dialog.index, 7);
}

TEST(SelectionDialogs, MultiSelectionGivesOneBytePerEntry)
{
    XMSDialog dialog;
    dialog.entries = {"a", "b", "c", "d", "e"};
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        Choose(window, XMSDialog::IdList, "b");
        Control<QListWidget>(window, XMSDialog::IdList).item(3)->setSelected(true);
        Click(window, IdOk);
    });
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(std::pair(dialog.selection, dialog.selectedCount), std::pair(Bytes{0, 1, 0, 1, 0}, 2));
}

TEST(SelectionDialogs, DoubleClickChoosesAndNoSelectionIsMinusOne)
{
    XSelectionDialog dialog;
    dialog.entries = {"a", "b", "c"};
    dialog.index = -1;
    DialogDriver user;
    user.OnMessage({}, IdOk).OnDialog([](QWidget& window) {
        Choose(window, XSelectionDialog::IdList, "c");
        const auto& list = Control<QListWidget>(window, XSelectionDialog::IdList);
        QTest::mouseDClick(list.viewport(), Qt::LeftButton, {}, list.visualItemRect(list.item(2)).center());
    });
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(dialog.index, -1);
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(dialog.index, 2);
}

TEST(SelectionDialogs, LineRangesAreSelectedUnselectedAndNamed)
{
    Bytes lines(5, 0);
    DialogDriver user;
    const auto enter = [](const QString& text, int button) {
        return [=](QWidget& window) {
            Type(window, XSelectDialog::IdEdit, text);
            Click(window, button);
        };
    };
    user.OnMessage({}, XSelectDialog::IdSelect).OnDialog(enter("2,4", XSelectDialog::IdUnselect));
    EXPECT_TRUE(ShowSelectLinesDialog(lines, 5, {.flags = SelectLinesFlag::PresetRange, .firstLine = 1, .lastLine = 12})
                    .applied);
    ShowSelectLinesDialog(lines, 5, {.flags = SelectLinesFlag::OfferUnselect});
    EXPECT_EQ(lines, (Bytes{1, 0, 1, 0, 1}));

    const QString longName(150, 'x');
    user.OnDialog(enter("two," + longName, XSelectDialog::IdExtra)).OnMessage(longName);
    const SelectLinesResult result =
        ShowSelectLinesDialog(lines, 5,
                              {.numberOfName = [](const QString& name) { return name == "two" ? 2 : 0; },
                               .flags = SelectLinesFlag::ClearFirst,
                               .extraButtonText = "Only"});
    EXPECT_TRUE(result.applied && result.byExtraButton);
    EXPECT_EQ(lines, (Bytes{0, 1, 0, 0, 0}));
}

TEST(XMultiInputDialog, LimitsTypingAndLeavesEntriesPastTheThirtiethAlone)
{
    constexpr int IdThirtieth = 2862;
    XMultiInputDialog dialog;
    dialog.entries.assign(31, {"Label", "old", 4});
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        Type(window, IdThirtieth, "abcdef");
        Click(window, IdOk);
    });
    ASSERT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(dialog.entries[29].value, "abcd");
    EXPECT_EQ(dialog.entries[30].value, "old");
}

} // namespace
