#include "features/plc_editor/operand_syntax.h"
#include "features/plc_editor/plc_editor.h"

#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

constexpr int And = 3;
constexpr int Not = 5;

class PlcEditorModel : public testing::Test {
protected:
    bool Place(PLCItem item, int x, int y) { return editor.PlaceItem(std::move(item), {x, y}); }

    void Connect(int source, int target, int inputPin = 0)
    {
        const auto pin = [](int item, PLCItemConnection::Side side, int number) {
            return PLCPin{{}, side, item, number};
        };
        EXPECT_EQ(
            editor.Connect(pin(target, PLCItemConnection::Input, inputPin), pin(source, PLCItemConnection::Output, 0)),
            PLCEditor::ConnectResult::Connected);
    }

    /// Three blocks below each other, wired 0 to 1 and 1 to 2.
    void DrawChain()
    {
        for (const int y : {20, 120, 220})
            EXPECT_TRUE(Place({.functionType = Not}, 200, y));
        Connect(0, 1);
        Connect(1, 2);
    }

    std::vector<int> Steps() const
    {
        std::vector<int> steps;
        for (const PLCItem& item : editor.Module().items)
            steps.push_back(item.step);
        return steps;
    }

    QString Wires() const
    {
        QString wires;
        for (const PLCItemConnection& wire : editor.Module().connections)
            wires += QString("%1>%2 ").arg(wire.sourceItem).arg(wire.targetItem);
        return wires.trimmed();
    }

    PLCEditor editor;
};

} // namespace

TEST(PlcOperands, AreCheckedByKindAndNumber)
{
    for (const char* text : {"AI1", "DI256", "M1", "U256", "P7", "E3", "ERR", "SA", "STEP", "12.5", "-3", "M5X"})
        EXPECT_TRUE(IsSourceOperand(QString(text))) << text;
    for (const char* text : {"AI0", "AI257", "M0", "X1", "RP5", "12A", "V0", "ERR1"})
        EXPECT_FALSE(IsSourceOperand(QString(text))) << text;
    for (const char* text : {"STEP", "MBO1", "MBO100", "M500", "DO256", "AO1", "0.5"})
        EXPECT_TRUE(IsDestinationOperand(QString(text))) << text;
    for (const char* text : {"MBO101", "M501", "DO0", "AI1", "SA"})
        EXPECT_FALSE(IsDestinationOperand(QString(text))) << text;

    for (const char* text : {"AI1", "ERR1", "RP5", "2.5"})
        EXPECT_TRUE(IsChangedSource(QString(text))) << text;
    for (const char* text : {"A1", "AI", "RP", "V0"})
        EXPECT_FALSE(IsChangedSource(QString(text))) << text;
    EXPECT_TRUE(IsChangedDestination(u"V0"));
    EXPECT_FALSE(IsChangedDestination(u"D02")) << "a zero for the letter";

    for (const char* text : {"", " ", "7", "1, 4-6,255"})
        EXPECT_TRUE(IsStepList(QString(text))) << text;
    for (const char* text : {"6-4", "1;3", "x", "-1", "1-", "1,,2", "256"})
        EXPECT_FALSE(IsStepList(QString(text))) << text;
}

TEST_F(PlcEditorModel, ItemsSnapToTheGridAndKeepTheirDistance)
{
    EXPECT_TRUE(Place({.functionType = Not}, 104, 105));
    EXPECT_EQ(editor.Item(0).rect, (Rect{100, 110, 200, 160}));
    EXPECT_TRUE(Place({.functionType = 20}, 100, 200));
    EXPECT_EQ(editor.Item(1).rect.Height(), 320) << "a PID has eleven inputs";
    EXPECT_FALSE(Place({.functionType = Not}, 240, 110)) << "less than 50 pixels from the first";
    EXPECT_TRUE(Place({.functionType = Not}, 250, 110));

    editor.Select(2);
    EXPECT_FALSE(editor.DragSelection(-10, 0));
    EXPECT_FALSE(editor.DragSelection(4, 4));
    EXPECT_TRUE(editor.DragSelection(15, 14));
    EXPECT_EQ(editor.Item(2).rect.left, 270);
    EXPECT_EQ(editor.Item(2).rect.top, 120);

    editor.Mark({90, 100, 211, 161});
    EXPECT_TRUE(editor.IsMultiSelection());
    editor.Mark({95, 100, 211, 161});
    EXPECT_FALSE(editor.HasSelectedItems()) << "the band has to go round the pins";
    editor.SelectAll();
    editor.MoveSelectionByKey(1, 0);
    EXPECT_EQ(editor.Item(0).rect.left, 110);
    EXPECT_EQ(editor.Item(2).rect.left, 280);

    editor.Select(0);
    EXPECT_TRUE(editor.DragSelection(-500, -500));
    editor.MoveSelectionByKey(-1, -1);
    EXPECT_EQ(editor.Item(0).rect, (Rect{0, 0, 100, 50})) << "nobody could find an item beside the sheet";
}

TEST_F(PlcEditorModel, AWireNeedsAFunctionAtOneEnd)
{
    Place({.kind = PLC_ITEM_SOURCE, .operand = "AI1"}, 20, 20);
    Place({.kind = PLC_ITEM_DESTINATION, .operand = "AO1"}, 300, 20);
    const std::optional<PLCPin> output = editor.HitTestPin({100 - 6, 30});
    const std::optional<PLCPin> input = editor.HitTestPin({290, 30});
    ASSERT_TRUE(output && input);
    EXPECT_FALSE(editor.HitTestPin({100 + 6, 30}));
    EXPECT_EQ(editor.Connect(*output, *input), PLCEditor::ConnectResult::NeedsFunction);
    EXPECT_EQ(editor.Connect(*output, *output), PLCEditor::ConnectResult::NoPins);
    EXPECT_EQ(Wires(), "");
}

TEST_F(PlcEditorModel, CopiesKeepTheWiresBetweenThem)
{
    DrawChain();
    editor.Mark({0, 0, 400, 180});
    editor.DuplicateSelection();
    EXPECT_EQ(Wires(), "0>1 1>2 3>4");
    EXPECT_EQ(editor.Item(3).rect.top, 280) << "below all others, on the grid";
    EXPECT_THAT(Steps(), ElementsAre(0, 1, 2, 3, 4));
    EXPECT_TRUE(editor.IsSelected(3) && editor.IsSelected(4) && !editor.IsSelected(0));

    editor.CopyToClipboard();
    editor.InsertModule(1);
    editor.PasteFromClipboard();
    EXPECT_EQ(Wires(), "0>1");
    EXPECT_EQ(editor.Item(0).rect.top, 280) << "another module has room at the same place";
    EXPECT_THAT(Steps(), ElementsAre(0, 1));

    editor.ShowModule(0);
    editor.PasteFromClipboard();
    EXPECT_EQ(editor.Item(5).rect.top, 280 + 410 + 5) << "below all others";
    editor.Undo();
    editor.Select(1);
    editor.DeleteSelection();
    EXPECT_EQ(Wires(), "2>3");
}

TEST_F(PlcEditorModel, BlocksChangePlacesInTheOrderOfExecution)
{
    DrawChain();
    Place({.functionType = And}, 200, 320);
    editor.Select(1);
    editor.ChangeStep(3);
    EXPECT_THAT(Steps(), ElementsAre(0, 3, 1, 2));
    editor.ChangeStep(0);
    EXPECT_THAT(Steps(), ElementsAre(1, 0, 2, 3));
    editor.Undo();
    editor.Redo();
    EXPECT_THAT(Steps(), ElementsAre(1, 0, 2, 3)) << "although this is no step of the history";
    editor.Select(1);
    editor.ChangeStep(2);
    Place({.functionType = And}, 500, 320);
    editor.Undo();
    EXPECT_THAT(Steps(), ElementsAre(0, 2, 1, 3)) << "only the block is taken back";
    editor.Undo();
    EXPECT_THAT(Steps(), ElementsAre(1, 0, 2, 3));
}

TEST_F(PlcEditorModel, EachModuleIsUndoneByItself)
{
    DrawChain();
    const PLCModule drawn = editor.Module();
    editor.InsertModule(0);
    Place({.functionType = And}, 200, 20);
    editor.Undo();
    EXPECT_TRUE(editor.Module().items.empty());
    EXPECT_FALSE(editor.CanUndo());
    editor.Redo();
    EXPECT_EQ(editor.Item(0).functionType, And);

    editor.MoveModule(0, 2);
    EXPECT_EQ(editor.CurrentModule(), 1);
    EXPECT_EQ(editor.Item(0).functionType, And);
    EXPECT_TRUE(editor.CanUndo());
    editor.ShowModule(0);
    EXPECT_EQ(editor.Module().connections, drawn.connections);
    editor.Undo();
    EXPECT_EQ(Wires(), "0>1");
    editor.Undo();
    Place({.functionType = And}, 500, 20);
    EXPECT_FALSE(editor.CanRedo()) << "a new change replaces those that were undone";

    for (int change = 0; change < 60; ++change)
        editor.DragSelection(0, 100);
    int undone = 0;
    for (; editor.CanUndo(); ++undone)
        editor.Undo();
    EXPECT_EQ(undone, 49) << "of fifty states the oldest is left";
}

TEST_F(PlcEditorModel, RoutesFollowEveryChange)
{
    DrawChain();
    const std::vector<PLCELineInfo>* routes = &editor.Routes();
    const Point before = routes->at(0).end;
    editor.Select(1);
    EXPECT_TRUE(editor.DragSelection(300, 0));
    EXPECT_EQ(editor.Routes().at(0).end.x, before.x + 300);
    const Rect piece = editor.Routes().at(0).segments.at(0);
    editor.HitTestConnection({piece.left + 5, piece.top + 4});
    EXPECT_FALSE(editor.HasSelectedConnection()) << "too far away";
    editor.HitTestConnection({piece.left + 5, piece.top + 3});
    editor.DeleteSelection();
    EXPECT_EQ(Wires(), "1>2");
    EXPECT_EQ(editor.Routes().size(), 1U);
    editor.Undo();
    EXPECT_EQ(editor.Routes().size(), 2U);
}
