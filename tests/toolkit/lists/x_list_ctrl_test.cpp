#include "toolkit/lists/x_list_ctrl.h"

#include "common/format.h"
#include "toolkit/lists/list_model.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QLineEdit>
#include <QListWidget>
#include <QPixmapCache>
#include <QTest>

#include <gmock/gmock.h>
#include <malloc.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Three rows of three cells that read "r0c0" and so on.
class RecordingList : public XListCtrl {
public:
    RecordingList()
    {
        for (const char* heading : {"A", "B", "C"})
            AddColumn(heading, 100);
        for (int row = 0; row < 3; ++row)
            AddRow({Format("r%dc0", row), Format("r%dc1", row), Format("r%dc2", row)});
        resize(400, 200);
        show();
        EXPECT_TRUE(QTest::qWaitForWindowActive(this));
    }

    void Click(int row, int column, int fromRight = 50)
    {
        const QRect rect = GetCellRect(row, column);
        QTest::mouseClick(viewport(), Qt::LeftButton, {}, {rect.right() - fromRight, rect.center().y()});
    }

    void ClickHeading(int column)
    {
        QTest::mouseClick(horizontalHeader()->viewport(), Qt::LeftButton, {}, {columnViewportPosition(column) + 50, 5});
    }

    QColor PixelAt(int row, int column, int x)
    {
        const QRect rect = GetCellRect(row, column);
        return viewport()->grab().toImage().pixelColor(rect.left() + x, rect.center().y());
    }

    QStringList events;
    std::function<void(QString&)> onEditEnd;
    bool allowClicks = true;

protected:
    void OnCellChoiceSelected(int row, int column, int index) override
    {
        events << Format("choice %d %d %d", row, column, index);
    }
    void OnCellCheckChanged(int row, int column, bool checked) override
    {
        events << Format("check %d %d %d", row, column, checked);
    }
    void OnColumnClicked(int column) override { events << Format("heading %d", column); }
    bool CanEditCell(int, int) override { return allowClicks; }

    bool OnCellEditEnd(int row, int column, QString& text) override
    {
        events << Format("edit %d %d %s", row, column, text);
        if (onEditEnd)
            onEditEnd(text);
        return onEditEnd != nullptr;
    }

    bool OnCellButton(int row, int column, QString& text) override
    {
        events << Format("button %d %d %s", row, column, text);
        text = "picked";
        return true;
    }
};

void Type(const QString& text, Qt::Key last, Qt::KeyboardModifiers modifiers = {})
{
    QTest::keyClicks(QApplication::focusWidget(), text);
    QTest::keyClick(QApplication::focusWidget(), last, modifiers);
}

QListWidget& DropDown()
{
    QWidget* popup = QApplication::activePopupWidget();
    if (!popup)
        throw std::runtime_error("no drop-down list is open");
    return *popup->findChild<QListWidget*>();
}

} // namespace

TEST(XListCtrl, KeepsAnAmpersandAsGivenThroughEditingAndCopying)
{
    RecordingList list;
    QTest::keyClick(&list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), "");

    list.SetCellText(0, 1, "R&D");
    list.SetCellEditable(0, 1);
    list.Click(0, 1);
    Type({}, Qt::Key_Tab);
    QTest::keyClick(&list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(list.GetCellText(0, 1), "R&D");
    EXPECT_EQ(QApplication::clipboard()->text(), "R&D");
}

TEST(XListCtrl, CellsOutOfRangeAreHarmless)
{
    RecordingList list;
    for (const auto& [row, column] : {std::pair{-1, 0}, {3, 0}, {0, -1}, {0, 3}}) {
        EXPECT_FALSE(list.SetCellText(row, column, "x"));
        EXPECT_FALSE(list.SetCellCheck(row, column, 1));
        EXPECT_EQ(list.GetCellCheck(row, column), -1);
        EXPECT_EQ(list.GetCellText(row, column), "");
        list.EditCell(row, column);
        EXPECT_FALSE(list.IsEditing());
    }
    EXPECT_EQ(list.InsertRow(-1, "x"), -1);
    EXPECT_EQ(list.InsertRow(99, "x"), 3);
    EXPECT_FALSE(list.DeleteRow(4));
}

TEST(XListCtrl, PaintsStripesMarksAndBars)
{
    RecordingList list;
    list.stripedRows = true;
    list.DeleteAllRowsAndData();
    for (int row = 0; row < 3; ++row)
        list.AddRow({});
    EXPECT_EQ(list.PixelAt(0, 0, 5), QColor(244, 244, 244));
    EXPECT_EQ(list.PixelAt(1, 0, 5), QColor(239, 239, 239));
    list.backgroundMode = XListCtrl::BackgroundMode::Alternating;
    EXPECT_EQ(list.PixelAt(1, 0, 5), QColor(234, 234, 234));

    list.SetCellCheck(0, 1, 1);
    EXPECT_EQ(list.PixelAt(0, 1, 50), QColor(120, 120, 255));
    list.EnableRow(0, false);
    EXPECT_EQ(list.PixelAt(0, 1, 50), QColor(100, 100, 100));

    list.SetCellProgress(2, 2, Rgb(255, 0, 0), false);
    list.SetCellProgressValue(2, 2, 50);
    EXPECT_EQ(list.PixelAt(2, 2, 45).red(), 255);
    EXPECT_EQ(list.PixelAt(2, 2, 56), QColor(248, 248, 248));
}

TEST(XListCtrl, CheckBoxesFollowClicksAndTheHeading)
{
    RecordingList list;
    list.SetCellCheck(0, 0, 0);
    list.SetCellCheck(1, 0, 0);
    list.EnableCellCheck(1, 0, false);
    list.Click(0, 0);
    list.Click(1, 0);
    EXPECT_EQ(list.CountCheckedRows(0), 1);

    list.ClickHeading(0);
    EXPECT_THAT((std::vector{list.GetCellCheck(0, 0), list.GetCellCheck(1, 0), list.GetCellCheck(2, 0)}),
                ElementsAre(1, 1, -1));
    EXPECT_THAT(list.GetSelectedRows(), ElementsAre(1));
    list.headerChecks = false;
    list.ClickHeading(0);
    EXPECT_THAT(list.events, ElementsAre("check 0 0 1", "heading 0", "heading 0"));

    list.headerChecks = true;
    list.DeleteRow(0);
    EXPECT_EQ(list.CountCheckedRows(0), 1);
    list.SetCellCheck(0, 0, 1);
    EXPECT_EQ(list.GetColumnHeaderCheck(0), 0);
    list.SetCellCheck(1, 0, 1);
    EXPECT_EQ(list.GetColumnHeaderCheck(0), 1);
}

TEST(XListCtrl, AClosedListLeavesNoMemoryBehind)
{
    // Qt never frees the name of a picture that it has cached, so new names with each list would pile up.
    const auto openAndClose = [](int times) {
        for (int time = 0; time < times; ++time) {
            XListCtrl list;
            list.headerChecks = true;
            list.AddColumn("A", 2000);
            list.AddRow({"a"});
            list.SetCellCheck(0, 0, 0);
            list.resize(400, 200);
            list.grab();
        }
        const int limit = QPixmapCache::cacheLimit();
        QPixmapCache::setCacheLimit(0);
        QPixmapCache::setCacheLimit(limit);
        return static_cast<double>(mallinfo2().uordblks);
    };
    constexpr int Lists = 200;
    constexpr int Rounds = 8;
    double before = openAndClose(Lists);
    double leftByEach = 0;
    // Qt's own caches fill during the first rounds.
    for (int round = 0; round == 0 || (round < Rounds && leftByEach >= 100); ++round) {
        const double after = openAndClose(Lists);
        leftByEach = (after - before) / Lists;
        before = after;
    }
    EXPECT_LT(leftByEach, 100);
}

TEST(XListCtrl, LateRowsAreFilledWhenSomebodyLooks)
{
    constexpr int Rows = 1'000'000;
    XListCtrl list;
    list.AddColumn("A", 100);
    list.AddColumn("B", 100);
    int filled = 0;
    const auto fill = [&](int row) {
        ++filled;
        list.SetCellText(row, 1, QString::number(Rows - row));
        list.SetRowData(row, 2 * row);
    };
    SetLateRows(list, Rows, fill);
    EXPECT_EQ(list.GetItemCount(), Rows);
    list.resize(400, 200);
    list.grab();
    EXPECT_EQ(list.GetCellText(Rows - 1, 1), "1");
    EXPECT_EQ(list.GetRowData(Rows - 1), 2 * (Rows - 1));
    EXPECT_GT(filled, 5);
    EXPECT_LT(filled, 50);

    // A new row or column, and another order, must not mix them up.
    list.DeleteAllRowsAndData();
    SetLateRows(list, 3, fill);
    list.AddColumn("C", 100);
    list.InsertRow(0, "new");
    list.SortRowsByText(1, Qt::AscendingOrder);
    QStringList texts;
    for (int row = 0; row < list.GetItemCount(); ++row)
        texts += list.GetCellText(row, 1);
    EXPECT_THAT(texts, ElementsAre("", "1000000", "999998", "999999"));
}

TEST(XListCtrl, DisabledRowsAndRefusedCellsIgnoreClicks)
{
    RecordingList list;
    list.SetCellCheck(0, 0, 0);
    list.SetCellCheck(1, 0, 0);
    list.EnableRow(0, false);
    list.Click(0, 0);
    list.allowClicks = false;
    list.Click(1, 0);
    EXPECT_THAT(list.events, IsEmpty());
    EXPECT_EQ(list.GetFirstSelectedRow(), -1);
}

TEST(XListCtrl, KeysMoveOnlyWithKeyboardNavigation)
{
    RecordingList list;
    list.SetCellCheck(1, 0, 0);
    list.SelectRow(0);
    QTest::keyClick(&list, Qt::Key_Down);
    EXPECT_THAT(list.GetSelectedRows(), ElementsAre(0));

    list.keyboardNavigation = true;
    QTest::keyClick(&list, Qt::Key_Down);
    QTest::keyClick(&list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), "r1c0");
    QTest::keyClick(&list, Qt::Key_Space);
    EXPECT_THAT(list.events, ElementsAre("check 1 0 1"));
}

TEST(XListCtrl, EditingMovesWithTabAndEnterAndStopsAtTheEdges)
{
    RecordingList list;
    for (int cell = 0; cell < 9; ++cell)
        list.SetCellEditable(cell / 3, cell % 3);
    list.Click(1, 1);
    Type("a", Qt::Key_Tab);
    Type("b", Qt::Key_Return);
    Type("c", Qt::Key_Backtab, Qt::ShiftModifier);
    Type("d", Qt::Key_Return, Qt::ShiftModifier);
    Type("lost", Qt::Key_Escape);
    EXPECT_THAT(list.events, ElementsAre("edit 1 1 a", "edit 1 2 b", "edit 2 2 c", "edit 2 1 d"));
    EXPECT_EQ(list.GetCellText(1, 1), "a");

    for (const Qt::Key key : {Qt::Key_Tab, Qt::Key_Return}) {
        list.EditCell(2, 2);
        Type({}, key);
        EXPECT_FALSE(list.IsEditing());
        list.EditCell(0, 0);
        Type({}, key, Qt::ShiftModifier);
        EXPECT_FALSE(list.IsEditing());
    }
}

TEST(XListCtrl, AnEditIsLimitedCorrectedAndFollowsItsRow)
{
    RecordingList list;
    list.SetCellTextLimit(1, 0, 5);
    list.onEditEnd = [](QString& text) { text = text.toUpper(); };
    list.EditCell(1, 0);
    QTest::keyClicks(QApplication::focusWidget(), "abcdefg");
    list.InsertRow(0, "new");
    list.CommitEdit();
    EXPECT_EQ(list.GetCellText(2, 0), "ABCDE");

    list.SetCellText(2, 1, RightAlignMark + QString("1e3"));
    list.EditCell(2, 1);
    list.CommitEdit();
    EXPECT_EQ(list.GetCellText(2, 1), RightAlignMark + QString("1E3"));

    list.events.clear();
    list.EditCell(2, 0);
    list.DeleteRow(2);
    EXPECT_FALSE(list.IsEditing());
    EXPECT_THAT(list.events, IsEmpty());

    list.onEditEnd = [&](QString&) { list.DeleteAllRowsAndData(); };
    list.EditCell(0, 0);
    Type("x", Qt::Key_Return);
    EXPECT_FALSE(list.IsEditing());
}

TEST(XListCtrl, TheButtonZoneCallsTheHookInPlaceOfEditing)
{
    RecordingList list;
    list.SetCellEditable(0, 1);
    list.SetCellButton(0, 1, ButtonZone::RightEnd);
    list.SetCellCombo(1, 1, true, {"one"}, 5, 0);
    list.SetCellButton(1, 1, ButtonZone::WholeCell);
    list.SetCellButton(2, 1, ButtonZone::WholeCell);
    list.EnableCellButton(2, 1, false);
    for (int row = 0; row < 3; ++row)
        list.Click(row, 1, 5);
    EXPECT_THAT(list.events, ElementsAre("button 0 1 r0c1", "button 1 1 "));
    EXPECT_EQ(list.GetCellText(0, 1), "picked");
    EXPECT_EQ(list.GetCellText(1, 1), "one");

    list.Click(0, 1, 25);
    EXPECT_TRUE(list.IsEditing());
}

TEST(XListCtrl, TheDropDownListCommitsOrRestores)
{
    RecordingList list;
    const QStringList choices{"one", "", "two", "three"};
    EXPECT_FALSE(list.SetCellComboByText(0, 1, true, choices, 5, "TWO", false));
    EXPECT_TRUE(list.SetCellComboByText(0, 1, true, choices, 5, "two", false));

    list.Click(0, 1);
    QTest::keyClick(&DropDown(), Qt::Key_Down);
    EXPECT_EQ(list.GetCellText(0, 1), "three");
    QTest::keyClick(&DropDown(), Qt::Key_Escape);
    EXPECT_EQ(list.GetCellText(0, 1), "two");
    EXPECT_THAT(list.events, IsEmpty());

    list.Click(0, 1);
    QTest::keyClick(&DropDown(), Qt::Key_Down);
    QTest::keyClick(&DropDown(), Qt::Key_Return);
    EXPECT_EQ(list.FindComboEntry(0, 1), 3);

    list.Click(0, 1);
    QTest::mouseClick(DropDown().viewport(), Qt::LeftButton, {}, {10, 5});
    EXPECT_THAT(list.events, ElementsAre("choice 0 1 3", "choice 0 1 0"));

    list.Click(0, 1);
    list.DeleteAllRowsAndData();
    EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
}

TEST(XListCtrl, TheDropDownListOfANarrowColumnShowsWholeEntries)
{
    RecordingList list;
    list.SetCellCombo(0, 1, true, {"one", QString(40, 'W'), "three"}, 2, 0);
    list.Click(0, 1);
    const QListWidget& entries = DropDown();
    EXPECT_GT(entries.viewport()->width(), entries.fontMetrics().horizontalAdvance(entries.item(1)->text()));
}

TEST(XListCtrl, RecordsAndSelectionMoveWithTheirRows)
{
    RecordingList list;
    list.SetRowData(0, 77);
    list.SelectRow(0);
    list.SelectRow(1);
    list.InsertRow(1, "z");
    EXPECT_THAT(list.GetSelectedRows(), ElementsAre(0, 2));

    list.SortRowsByText(0, Qt::DescendingOrder); // z r2 r1 r0
    EXPECT_EQ(list.GetCellText(3, 2), "r0c2");
    EXPECT_EQ(list.GetRowData(3), 77);
    EXPECT_THAT(list.GetSelectedRows(), ElementsAre(2, 3));
    list.DeleteRow(2);
    EXPECT_THAT(list.GetSelectedRows(), ElementsAre(2));
}

TEST(XListCtrl, CopiesFromTheHighlightedRowWhereverItHasMoved)
{
    RecordingList list;
    list.highlightSelection = true;
    list.Click(0, 1);
    list.SortRowsByText(0, Qt::DescendingOrder);
    QTest::keyClick(&list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), "r0c1");

    list.DeleteAllRowsAndData(); // A log is filled again when it has grown.
    list.AddRow({"new", "newer"});
    list.AddRow({"old", "older"});
    list.SelectRow(1);
    QTest::keyClick(&list, Qt::Key_C, Qt::ControlModifier);
    EXPECT_EQ(QApplication::clipboard()->text(), "older");
}
