#include "common/system/gui_call.h"
#include "support/scripted_prompts.h"
#include "support/test_folder.h"
#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/select_lines_dialog.h"
#include "toolkit/lists/dialogs/check_box_select.h"
#include "toolkit/lists/dialogs/info_table_dialog.h"
#include "toolkit/lists/dialogs/list_view_selection.h"
#include "toolkit/lists/dialogs/setting_table_dialog.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QHeaderView>
#include <QTest>

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

using Table = DialogSettingTable;

QStringList Column(const XListCtrl& list, int column)
{
    QStringList texts;
    for (int row = 0; row < list.GetItemCount(); ++row)
        texts << list.GetCellText(row, column);
    return texts;
}

void ClickHeading(XListCtrl& list, int column)
{
    QTest::mouseClick(list.horizontalHeader()->viewport(), Qt::LeftButton, {},
                      {list.columnViewportPosition(column) + 20, 5});
    QCoreApplication::sendPostedEvents(&list);
}

void ClickIcon(QWidget& dialog, int row, Qt::KeyboardModifiers modifiers = {})
{
    auto& list = Control<QListWidget>(dialog, XLVSelectionDialog::IdList);
    QTest::mouseClick(list.viewport(), Qt::LeftButton, modifiers, list.visualItemRect(list.item(row)).center());
}

} // namespace

TEST(SettingTable, AddInsertsAtThePositionAndRenumbers)
{
    const std::pair<const char*, QStringList> cases[] = {
        {"2,3", {"a", "", "", "", "b"}}, {"9", {"a", "b", ""}}, {"0,1", {"a", "b"}}, {"1,0", {"a", "b"}}};
    for (const auto& [answer, expected] : cases) {
        DialogDriver user;
        ScriptedPrompts answers;
        answers.inputs = {answer};
        SettingTable table{.first = {{"a", "b"}}};
        user.OnDialog([count = expected.size()](QWidget& dialog) {
            Click(dialog, Table::IdAdd);
            EXPECT_EQ(Column(Control<XListCtrl>(dialog, Table::IdList), 0).back(), QString::number(count));
            Click(dialog, IdOk);
        });
        EXPECT_TRUE(RunSettingTable(table));
        EXPECT_EQ(table.first.values, expected) << answer;
    }
}

TEST(SettingTable, CheckedRowsTakeACommonValueOrAreDeletedAndOnlyOkStores)
{
    for (const int button : {IdCancel, IdOk}) {
        DialogDriver user;
        ScriptedPrompts answers;
        answers.inputs = {"R&D"};
        SettingTable table{.first = {{"a", "b", "c"}}, .second = {{{"y", "unknown"}, {}, {"x", "y"}}}};
        user.OnDialog([&](QWidget& dialog) {
                auto& list = Control<XListCtrl>(dialog, Table::IdList);
                ClickHeading(list, 0);
                ClickHeading(list, 1);
                list.SetCellCheck(1, 0, 0);
                Click(dialog, Table::IdDelete);
                Click(dialog, button);
            })
            .OnDialog([](QWidget& lines) {
                Type(lines, XSelectDialog::IdEdit, "2-3");
                Click(lines, XSelectDialog::IdSelect);
            });
        EXPECT_EQ(RunSettingTable(table), button == IdOk);
        EXPECT_EQ(table.first.values, (button == IdOk ? QStringList{"a", "R&D"} : QStringList{"a", "b", "c"}));
        EXPECT_EQ(table.second->values, (QStringList{"y", button == IdOk ? "x" : "unknown"}));
    }
}

TEST(SettingTable, TheDialogOfAHeadingWaitsUntilTheProgramDoesMoreThanPaint)
{
    DialogDriver user;
    SettingTable table{.first = {{"a", "b"}}};
    bool opened = false;
    user.OnDialog([&](QWidget& dialog) {
            {
                const OnlyPainting longWork;
                ClickHeading(Control<XListCtrl>(dialog, Table::IdList), 0);
            }
            EXPECT_TRUE(QTest::qWaitFor([&] { return opened; }));
            Click(dialog, IdCancel);
        })
        .OnDialog([&](QWidget& lines) {
            opened = !OnlyPainting::IsOn();
            Click(lines, IdCancel);
        });
    RunSettingTable(table);
}

TEST(SettingTable, ExportsLinesAndImportsAtMostAThousand)
{
    DialogDriver user;
    ScriptedPrompts answers;
    answers.files = {{TestPath("texts.txt")}, {TestPath("texts.txt")}};
    SettingTable table{.first = {{"a", "ä", "Θ"}}, .second = SettingTable::Column{}, .maxImportLength = 4};
    user.OnDialog([&](QWidget& dialog) {
        Click(dialog, Table::IdExport);
        const QByteArray exported = ReadTestFile(TestPath("texts.txt"));
        EXPECT_TRUE(exported.startsWith("a\r\n\xE4\r\n"));
        WriteTestFile(TestPath("texts.txt"),
                      "abcdef\r\n\xF6\n" + exported.sliced(6) + QByteArray("z\r\n").repeated(1200));
        answers.inputs = {"2"};
        Click(dialog, Table::IdImport);
        EXPECT_TRUE(Control<XListCtrl>(dialog, Table::IdList).GetCellInfo(1, 2)->editable);
        Click(dialog, IdOk);
    });
    RunSettingTable(table);
    EXPECT_EQ(table.first.values.size(), 1003);
    EXPECT_THAT(table.first.values.mid(0, 5), ElementsAre("a", "abcd", "ö", "Θ", "z"));
    EXPECT_EQ(table.first.values.back(), "Θ");
}

TEST(InfoTable, ReadsColourPrefixesAndDropsSurplusCells)
{
    const DialogInfoTable dialog({},
                                 {"A\nB\n", "\x01"
                                            "FF\x01x\ny\nsurplus"},
                                 {80});
    const auto& list = Control<XListCtrl>(dialog, DialogInfoTable::IdList);
    EXPECT_EQ(list.GetColumnCount(), 2);
    EXPECT_EQ(list.GetCellText(0, 0), "x");
    EXPECT_EQ(list.GetCellInfo(0, 0)->backColor, 0x0000FFU);
    EXPECT_EQ(list.GetCellInfo(0, 1)->backColor, 0xF4F4F4U);
}

TEST(SelectionWindows, CheckBoxesWorkFromTheKeyboard)
{
    XCheckBoxSelect dialog;
    dialog.rows = {{true, {"a"}}, {false, {"b"}}};
    DialogDriver user;
    user.OnDialog([](QWidget& window) {
        for (const Qt::Key key : {Qt::Key_Space, Qt::Key_Down, Qt::Key_Space, Qt::Key_Return})
            Press(window, key);
    });
    EXPECT_EQ(dialog.DoModal(), IdOk);
    EXPECT_FALSE(dialog.rows[0].state);
    EXPECT_TRUE(dialog.rows[1].state);
}

TEST(SelectionWindows, IconsGiveTheCallersPositions)
{
    DialogDriver user;
    XLVSelectionDialog sorted({}, {XLVS_SORTED, XLVS_CLICKSELECT});
    sorted.entries = {{{"b"}}, {{"a"}}, {{"b"}}};
    user.OnDialog([](QWidget& dialog) { ClickIcon(dialog, 1); });
    EXPECT_EQ(sorted.DoModal(), IdOk);
    EXPECT_EQ(sorted.chosenEntry, 0);

    user.OnDialog([](QWidget& dialog) { Press(dialog, Qt::Key_Escape); });
    EXPECT_EQ(SelectIconItem({"a", "b"}, {}, 1), -1);
    user.OnDialog([](QWidget& dialog) { Press(dialog, Qt::Key_Return); });
    EXPECT_EQ(SelectIconItem({"a", "b"}, {}, 1), 1);

    QStringList result{"kept"};
    user.OnDialog([](QWidget& dialog) {
        ClickIcon(dialog, 2, Qt::ControlModifier);
        Click(dialog, IdOk);
    });
    EXPECT_EQ(SelectIconItems({"a", "b", "c"}, result), 3);
    EXPECT_THAT(result, ElementsAre("kept", "a", "c"));
}

TEST(SelectionWindows, CheckedLinesIgnoreRowsThatDoNotExist)
{
    const QStringList lines{"#\nName", "1\na", "2\nb"};
    QList<int> rows{1, 7, -1};
    DialogDriver user;
    user.OnDialog([](QWidget& dialog) { Click(dialog, IdCancel); });
    EXPECT_EQ(SelectCheckedLines(lines, rows), 0);
    EXPECT_THAT(rows, ElementsAre(1, 7, -1));
    user.OnDialog([](QWidget& dialog) { Click(dialog, IdOk); });
    EXPECT_EQ(SelectCheckedLines(lines, rows), 1);
    EXPECT_THAT(rows, ElementsAre(1));
}
