#pragma once

#include "common/geometry/color.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/small_controls.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/controls/x_color_button.h"
#include "toolkit/controls/x_combo_box.h"
#include "toolkit/controls/x_edit.h"
#include "toolkit/forms/bound.h"
#include "toolkit/forms/field.h"
#include "toolkit/forms/radio_group.h"

#include <QCheckBox>
#include <QListWidget>
#include <QPlainTextEdit>

#include <initializer_list>

class QTabWidget;

/// The entries of a drop-down list: `{"None", text::Odd}` or a QStringList.
class UiTexts : public QStringList {
public:
    UiTexts() = default;
    UiTexts(std::initializer_list<UiText> texts);
    UiTexts(const QStringList& strings) : QStringList(strings) {}
};

/// An entry of a drop-down list that stands for a value other than its position.
struct ChoiceItem {
    template <class Value>
    ChoiceItem(const UiText& itemText, Value itemValue) : text(itemText), value(static_cast<int>(itemValue))
    {
    }

    QString text;
    int value;
};

/// The entries of a drop-down list of numbers that stand for themselves.
std::vector<ChoiceItem> NumberItems(int first, int last);

/// Lays out labelled controls and ties them to variables. A Form is a light handle on one area of a dialog or page:
///
///     Form port = Body().Group("Interface");
///     port.Edit(IdName, "&Name:", settings.name).MaxLength(20).Required();
///     port.Choice(IdParity, "&Parity:", settings.parity, {"None", "Odd", "Even"});
///     auto retry = port.Check(IdRetry, "&Retry", FlagBit(settings.flags, PortFlag::Retry));
///     port.Number(IdDelay, "&Delay:", settings.delay).Range(1, 999).Unit("s").EnabledIf(retry);
///
/// Controls show their variables when they are made and again when the window opens. OK checks all entries first and
/// then stores all; a wrong entry gets its message and the focus, and stays as typed. Cancel stores nothing.
/// An empty label leaves the label out. User-interface thread only.
class Form {
public:
    /// Lays the entries out in `container`, which has no layout yet: below each other with the labels in one column,
    /// or side by side.
    Form(FormHost& host, QWidget& container, Qt::Orientation orientation = Qt::Vertical);

    // Areas

    Form Group(const UiText& title, int id = NoId);
    /// Entries side by side; groups or columns in it stand beside each other.
    Form Row(const UiText& label = {});
    /// Entries below each other, without a frame.
    Form Column();
    /// A new page of `tabs`, which was placed with Add.
    Form Tab(QTabWidget& tabs, const UiText& title);
    /// The room to the right of a field, for a "..." button or a second field.
    template <class Control>
    Form Beside(const Field<Control>& field)
    {
        return Form(field.State(), *field.State().cell);
    }

    /// Rules for the whole area, as those of Field.
    Form EnabledIf(Condition condition);
    Form VisibleIf(Condition condition);
    QWidget& Widget() const { return *m_container; }

    // Texts

    Field<XEdit> Edit(int id, const UiText& label, Bound<QString> value = {});
    Field<XEdit> Password(int id, const UiText& label, Bound<QString> value = {});
    /// Lines are separated by "\n".
    Field<QPlainTextEdit> MultiLine(int id, const UiText& label, Bound<QString> value = {}, int lines = 4);
    /// An editable combo box.
    Field<XComboBox> Combo(int id, const UiText& label, Bound<QString> value, const UiTexts& items);
    /// A complete dotted address, or empty.
    Field<XIPAddressCtrl> IpAddress(int id, const UiText& label, Bound<QString> value = {});

    // Numbers

    /// Takes what the variable's type can hold; comma or point. An entry left as shown keeps the exact value.
    template <class Type>
    requires std::is_arithmetic_v<Type> Field<XEdit> Number(int id, const UiText& label, Type& variable)
    {
        return Number(id, label, Bound<double>(variable), NumberRule::For<Type>());
    }
    Field<XEdit> Number(int id, const UiText& label, Bound<double> value, const NumberRule& rule);
    Field<XSpinButtonCtrl> Spin(int id, const UiText& label, Bound<int> value, int minimum, int maximum);
    Field<XSliderCtrl> Slider(int id, const UiText& label, Bound<int> value, int minimum, int maximum);

    // Choices. While nothing is selected the variable is left as it is.

    Field<QCheckBox> Check(int id, const UiText& caption, Bound<bool> value = {});
    /// The variable, an integer or an enumeration, is the position of the selected entry.
    Field<XComboBox> Choice(int id, const UiText& label, Bound<int> index, const UiTexts& items);
    /// The variable is the value of the selected entry (the item data).
    Field<XComboBox> ChoiceOfValues(int id, const UiText& label, Bound<int> value,
                                    const std::vector<ChoiceItem>& items);
    /// The variable is the text of the selected entry.
    Field<XComboBox> ChoiceOfTexts(int id, const UiText& label, Bound<QString> value, const UiTexts& items);
    /// The variable is the position of the chosen button.
    Field<RadioGroup> Radios(const UiText& label, Bound<int> index, const std::vector<RadioItem>& items,
                             Qt::Orientation orientation = Qt::Vertical);
    /// A list box below its label; the variable is the selected row, -1 for none.
    Field<QListWidget> List(int id, const UiText& label, Bound<int> index = {}, const UiTexts& items = {});

    // Others

    Field<XDateTimeCtrl> Date(int id, const UiText& label, Bound<QDate> value = {});
    Field<XColorButton> Colour(int id, const UiText& label, Bound<Color> value = {});
    Field<XButton> Button(int id, const UiText& caption, std::function<void()> onClick, Icon icon = Icon::None);
    /// The small "..." button; see Beside.
    Field<XButton> BrowseButton(int id, std::function<void()> onClick);
    /// A text across the form; long ones wrap.
    Field<XStatic> Label(const UiText& text, int id = NoId);
    /// A labelled text in a sunken frame, which the user cannot change.
    Field<XStatic> Display(int id, const UiText& label, const UiText& text = {});

    /// Any other widget, which the form then owns. Lists, trees and the like take the spare room. Give it an exchange
    /// with FormHost::AddExchange and call FormHost::UpdateRules when it changes, if it needs either.
    template <class Control>
    Field<Control> Add(int id, Control* control, const UiText& label = {})
    {
        return {Place(id, label, control), control};
    }

    void Separator();
    /// Spare room, which pushes the entries after it to the right or to the bottom.
    void Stretch();

private:
    Form(FieldState& area, QWidget& container);

    FieldState& Place(int id, const QString& label, QWidget* control);
    Form Nest(int id, const QString& label, QWidget* container, Qt::Orientation orientation);

    FieldState* m_area;
    QWidget* m_container;
};
