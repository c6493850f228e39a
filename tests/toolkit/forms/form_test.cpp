#include "support/ui/dialog_driver.h"
#include "toolkit/dialogs/x_dialog.h"

#include <QClipboard>
#include <QMimeData>
#include <QTabWidget>
#include <QTest>

#include <gtest/gtest.h>

namespace {

enum Id {
    IdA = 100,
    IdB,
    IdC,
    IdD,
    IdE,
    IdF,
    IdG
};
enum class Parity {
    None = 5,
    Odd = 7
};
enum class Option : unsigned {
    Retry = 0x4,
    Other = 0x10
};

TEST(Form, OkStoresEveryKindOfFieldAndCancelNone)
{
    QString name = "old", unit = "bar";
    double limit = 1;
    Parity parity = Parity::None;
    Flags<Option> options = Option::Other;
    std::uint8_t mode = 0;
    XDialog dialog;
    Form form = dialog.Body();
    form.Edit(IdA, "Name", name);
    form.Number(IdB, "Limit", limit);
    form.ChoiceOfValues(IdC, "Parity", parity, {{"None", Parity::None}, {"Odd", Parity::Odd}});
    form.Check(IdD, "Retry", FlagBit(options, Option::Retry));
    form.Radios("Mode", mode, {{NoId, "a"}, {IdE, "b"}});
    form.Combo(IdF, "Unit", unit, {"bar", "mV"});
    const auto fillAndPress = [](Qt::Key key) {
        return [key](QWidget& window) {
            EXPECT_EQ(TextOf(window, IdA), "old");
            Type(window, IdA, "new");
            Type(window, IdB, "-2,5");
            Choose(window, IdC, "Odd");
            Click(window, IdD);
            Click(window, IdE);
            Type(window, IdF, "m");
            Press(window, key);
        };
    };
    DialogDriver user;
    user.OnDialog(fillAndPress(Qt::Key_Escape)).OnDialog(fillAndPress(Qt::Key_Return));

    EXPECT_EQ(dialog.DoModal(), IdCancel);
    EXPECT_EQ(std::tuple(name, limit, parity, options.Raw(), mode), std::tuple("old", 1.0, Parity::None, 0x10u, 0));
    EXPECT_EQ(dialog.DoModal(), IdOk);
    EXPECT_EQ(std::tuple(name, limit, parity, options.Raw(), mode), std::tuple("new", -2.5, Parity::Odd, 0x14u, 1));
    EXPECT_EQ(unit, "mV");
}

TEST(Form, WrongEntryGetsItsMessageAndStaysAsTypedWhileNothingIsStored)
{
    const struct {
        int id;
        const char* typed;
        const char* message;
    } cases[] = {
        {IdB, "1000", "Please enter an integer between 1 and 999."},
        {IdB, "1.5", "Please enter an integer between 1 and 999."},
        {IdB, "", "Please enter an integer between 1 and 999."},
        {IdC, "256", "Please enter an integer between 0 and 255."},
        {IdD, "1e39", "Please enter a number."},
        {IdD, "nan", "Please enter a number."},
        {IdE, "60", "Please enter an integer between 0 and 59."},
        {IdF, " ", "No name!"},
        {IdG, "10.0.1", "Please enter a complete IP address."},
    };
    for (const auto& wrong : cases) {
        SCOPED_TRACE(wrong.typed);
        QString first = "old", name = "x";
        int delay = 5, minute = 0;
        std::uint8_t byte = 0;
        float real = 0;
        XDialog dialog;
        Form form = dialog.Body();
        form.Edit(IdA, {}, first);
        form.Number(IdB, {}, delay).Range(1, 999);
        form.Number(IdC, {}, byte);
        form.Number(IdD, {}, real);
        form.Spin(IdE, {}, minute, 0, 59);
        form.Edit(IdF, {}, name).Required("No name!");
        form.IpAddress(IdG, {});
        DialogDriver user;
        user.OnDialog([&](QWidget& window) {
            Type(window, IdA, "new");
            Type(window, wrong.id, wrong.typed);
            Press(window, Qt::Key_Return);
            EXPECT_EQ(TextOf(window, wrong.id), wrong.typed);
            EXPECT_EQ(window.focusWidget(), &Control(window, wrong.id));
            Click(window, IdCancel);
        });
        user.OnMessage(wrong.message);
        EXPECT_EQ(dialog.DoModal(), IdCancel);
        EXPECT_EQ(first, "old");
    }
}

TEST(Form, UntouchedFieldsKeepValuesThatTheyCannotShow)
{
    double exact = 1.0 / 3, unlimited = std::numeric_limits<double>::infinity();
    float edge = 0.7f;
    int unknownChoice = 9;
    QString longText = "longer than the limit";
    XDialog dialog;
    dialog.Body().Number(IdA, {}, exact).Decimals(2);
    dialog.Body().Number(IdB, {}, edge).Range(0.7, 1);
    dialog.Body().Number(IdC, {}, unlimited);
    dialog.Body().Choice(IdD, {}, unknownChoice, {"a", "b"});
    dialog.Body().Edit(IdE, {}, longText).MaxLength(4);
    dialog.show();

    EXPECT_EQ(TextOf(dialog, IdA), "0.33");
    EXPECT_EQ(TextOf(dialog, IdB), "0.7");
    ASSERT_TRUE(dialog.SaveFields());
    EXPECT_EQ(std::tuple(exact, edge, unknownChoice, longText), std::tuple(1.0 / 3, 0.7f, 9, "longer than the limit"));
    EXPECT_TRUE(std::isinf(unlimited));
}

TEST(Form, RulesChainAndADisabledWrongEntryIsSkipped)
{
    bool outer = true, inner = true;
    int delay = 5;
    XDialog dialog;
    const auto outerBox = dialog.Body().Check(IdA, "outer", outer);
    const auto innerBox = dialog.Body().Group("group").EnabledIf(outerBox).Check(IdB, "inner", inner);
    const auto field = dialog.Body().Number(IdC, "Delay", delay).Range(1, 9).EnabledIf(innerBox);
    dialog.Body().Label("off", IdD).VisibleIf([outerBox] { return !outerBox->isChecked(); });
    dialog.show();
    EXPECT_FALSE(Control(dialog, IdD).isVisible());

    Type(dialog, IdC, "77");
    Click(dialog, IdA);

    EXPECT_FALSE(field->isEnabled());
    EXPECT_FALSE(field.State().label->isEnabled());
    EXPECT_TRUE(Control(dialog, IdD).isVisible());
    EXPECT_TRUE(dialog.SaveFields());
    EXPECT_EQ(std::pair(outer, delay), std::pair(false, 5));
}

TEST(Form, WrongValueOnAnotherTabIsRefusedAndBroughtToTheFront)
{
    int minute = 75;
    XDialog dialog;
    QTabWidget* tabs = dialog.Body().Add(NoId, new QTabWidget);
    dialog.Body().Tab(*tabs, "first").Check(IdA, "box");
    dialog.Body().Tab(*tabs, "second").Spin(IdB, {}, minute, 0, 59);
    dialog.show();

    EXPECT_FALSE(dialog.SaveFields());
    EXPECT_EQ(tabs->currentIndex(), 1);
    EXPECT_EQ(TextOf(dialog, IdB), "75");
}

TEST(Form, KeyboardStartsInTheFirstUsableFieldAndReachesTheButtonsLast)
{
    QString name = "preset";
    XDialog dialog;
    dialog.AddButton(IdE, "Extra", {});
    dialog.Body().Edit(IdA, {}).SetEnabled(false);
    dialog.Body().Edit(IdB, {}, name);
    dialog.Body().Combo(IdC, {}, {}, {"a"});
    dialog.Body().Date(IdD, {});
    dialog.show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&dialog));
    EXPECT_EQ(Control<XEdit>(dialog, IdB).selectedText(), "preset");

    std::vector<int> order;
    for (int presses = 0; presses < 9; ++presses) {
        const int id = dialog.focusWidget()->objectName().toInt();
        if (order.empty() || order.back() != id)
            order.push_back(id);
        Press(dialog, Qt::Key_Tab);
    }
    EXPECT_EQ(order, (std::vector<int>{IdB, IdC, IdD, IdE, IdOk, IdCancel, IdB}));
}

TEST(Form, TextOfSeveralLinesTakesAPasteAndBearsAnEmptyClipboard)
{
    QString text = "1";
    XDialog dialog;
    QPlainTextEdit& edit = *dialog.Body().MultiLine(IdA, "Text", text);
    edit.selectAll();
    edit.cut();
    edit.paste();
    QGuiApplication::clipboard()->setMimeData(new QMimeData);
    edit.paste();
    EXPECT_EQ(edit.toPlainText(), "1");
}

} // namespace
