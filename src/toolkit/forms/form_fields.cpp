// The fields of Form and their exchange with the variables.

#include "toolkit/forms/form_host.h"
#include "toolkit/forms/number_entry.h"
#include "toolkit/paint/qt_geometry.h"

#include <QGridLayout>
#include <QMimeData>
#include <QStandardItemModel>

#include <memory>

namespace {

constexpr int NumberCharacters = 9;
constexpr int ComboCharacters = 12;
constexpr int FewestComboCharacters = 4;
constexpr int LongestUnwrappedLabel = 70;
/// To measure the texts of more entries takes long.
constexpr int MostMeasuredEntries = 1000;

/// `read` gives the control's value, or nothing to leave the variable alone.
template <class Control, class Signal, class Value, class Write, class Read>
Field<Control> Bind(Field<Control> field, Signal changed, const Bound<Value>& value, Write write, Read read)
{
    FieldState& state = field.State();
    Control* control = field;
    QObject::connect(control, changed, state.host->SignalContext(), [&state] { state.host->OnFieldChanged(state); });
    if (!value)
        return field;
    state.load = [=] { std::invoke(write, control, value.get()); };
    state.store = [=] {
        if (const std::optional<Value> entered = std::invoke(read, control))
            value.set(*entered);
    };
    state.host->Load(state);
    return field;
}

/// With the cursor at the start, so that a long text shows its beginning.
void ShowText(QLineEdit* edit, const QString& text)
{
    edit->setText(text);
    edit->setCursorPosition(0);
}

template <class Control>
Field<Control> BindText(Field<Control> field, const Bound<QString>& value)
{
    return Bind(field, &QLineEdit::textChanged, value, ShowText, &QLineEdit::text);
}

/// Like `AddComboItemIndexed` for each, but at once, as there can be one for each of thousands of channels.
void FillWithIndexes(QComboBox& combo, const QStringList& items)
{
    QList<QStandardItem*> rows;
    for (const QString& item : items) {
        rows << new QStandardItem(item);
        rows.back()->setData(static_cast<int>(rows.size()) - 1, Qt::UserRole);
    }
    if (!rows.isEmpty())
        static_cast<QStandardItemModel*>(combo.model())->invisibleRootItem()->appendRows(rows);
    if (items.size() <= MostMeasuredEntries)
        return;
    combo.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    if (auto* const list = qobject_cast<QListView*>(combo.view()))
        list->setUniformItemSizes(true);
}

XComboBox* NewComboBox(const QStringList& items)
{
    auto* combo = new XComboBox;
    combo->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // Without a minimum of its own, one long entry would force the dialog to be as wide.
    combo->setMinimumContentsLength(items.isEmpty() ? ComboCharacters : FewestComboCharacters);
    FillWithIndexes(*combo, items);
    return combo;
}

std::optional<int> IfSelected(int index, int value)
{
    return index >= 0 ? std::optional(value) : std::nullopt;
}

} // namespace

Field<XEdit> Form::Edit(int id, const UiText& label, Bound<QString> value)
{
    return BindText(Add(id, new XEdit, label), value);
}

Field<XEdit> Form::Password(int id, const UiText& label, Bound<QString> value)
{
    const Field<XEdit> field = Edit(id, label, std::move(value));
    field->setEchoMode(QLineEdit::Password);
    return field;
}

Field<QPlainTextEdit> Form::MultiLine(int id, const UiText& label, Bound<QString> value, int lines)
{
    class SizedEdit : public QPlainTextEdit {
    public:
        explicit SizedEdit(int lineCount) : m_lines(lineCount) { setTabChangesFocus(true); }

        QSize sizeHint() const override
        {
            const int margins = 2 * (frameWidth() + qRound(document()->documentMargin()));
            return {QPlainTextEdit::sizeHint().width(), m_lines * fontMetrics().lineSpacing() + margins};
        }

    protected:
        /// Keys, menu and mouse all paste through here. Qt ends the program for a clipboard that offers nothing.
        void insertFromMimeData(const QMimeData* source) override
        {
            if (source && !source->formats().isEmpty())
                QPlainTextEdit::insertFromMimeData(source);
        }

    private:
        int m_lines;
    };
    return Bind(Add<QPlainTextEdit>(id, new SizedEdit(lines), label), &QPlainTextEdit::textChanged, value,
                &QPlainTextEdit::setPlainText, &QPlainTextEdit::toPlainText);
}

Field<XComboBox> Form::Combo(int id, const UiText& label, Bound<QString> value, const UiTexts& items)
{
    XComboBox* combo = NewComboBox(items);
    combo->MakeEditable();
    const auto write = [](XComboBox* box, const QString& text) {
        box->setCurrentIndex(box->findText(text));
        box->setEditText(text);
    };
    return Bind(Add(id, combo, label), &QComboBox::currentTextChanged, value, write, &QComboBox::currentText);
}

Field<XIPAddressCtrl> Form::IpAddress(int id, const UiText& label, Bound<QString> value)
{
    const Field<XIPAddressCtrl> field = BindText(Add(id, new XIPAddressCtrl, label), value);
    return field.Check([field] { return field->hasAcceptableInput(); }, "Please enter a complete IP address.");
}

Field<XEdit> Form::Number(int id, const UiText& label, Bound<double> value, const NumberRule& rule)
{
    struct Shown {
        QString text;
        std::optional<double> value;
    };

    const Field<XEdit> field = Add(id, new XEdit, label).Width(NumberCharacters);
    FieldState& state = field.State();
    state.number = rule;
    const auto shown = std::make_shared<Shown>();
    const auto write = [&state, shown](XEdit* edit, double number) {
        *shown = {FormatNumberEntry(number, state.number), number};
        ShowText(edit, shown->text);
    };
    const auto read = [&state, shown](const XEdit* edit) {
        return edit->text() == shown->text ? shown->value : ParseNumberEntry(edit->text(), state.number);
    };
    state.checks.push_back([&state, field, read] { return CheckNumberEntry(read(field), state.number); });
    return Bind(field, &QLineEdit::textChanged, value, write, read);
}

Field<XSpinButtonCtrl> Form::Spin(int id, const UiText& label, Bound<int> value, int minimum, int maximum)
{
    const Field<XSpinButtonCtrl> field = Add(id, new XSpinButtonCtrl, label);
    FieldState& state = field.State();
    state.number = NumberRule::For<int>();
    field.Range(minimum, maximum);
    state.checks.push_back([&state, field] {
        return field->HoldsValidNumber() ? std::nullopt : CheckNumberEntry(std::nullopt, state.number);
    });
    return Bind(field, &QSpinBox::valueChanged, value, &XSpinButtonCtrl::SetNumber, &QSpinBox::value);
}

Field<XSliderCtrl> Form::Slider(int id, const UiText& label, Bound<int> value, int minimum, int maximum)
{
    auto* slider = new XSliderCtrl;
    slider->setRange(minimum, maximum);
    return Bind(Add(id, slider, label), &QSlider::valueChanged, value, &QSlider::setValue, &QSlider::value);
}

Field<QCheckBox> Form::Check(int id, const UiText& caption, Bound<bool> value)
{
    return Bind(Add(id, new QCheckBox(caption)), &QCheckBox::toggled, value, &QCheckBox::setChecked,
                &QCheckBox::isChecked);
}

Field<XComboBox> Form::Choice(int id, const UiText& label, Bound<int> index, const UiTexts& items)
{
    const auto read = [](const XComboBox* box) { return IfSelected(box->currentIndex(), box->currentIndex()); };
    return Bind(Add(id, NewComboBox(items), label), &QComboBox::currentIndexChanged, index, &QComboBox::setCurrentIndex,
                read);
}

Field<XComboBox> Form::ChoiceOfValues(int id, const UiText& label, Bound<int> value,
                                      const std::vector<ChoiceItem>& items)
{
    XComboBox* combo = NewComboBox({});
    for (const ChoiceItem& item : items)
        combo->addItem(item.text, item.value);
    const auto write = [](XComboBox* box, int wanted) { box->setCurrentIndex(box->findData(wanted)); };
    const auto read = [](const XComboBox* box) { return IfSelected(box->currentIndex(), box->currentData().toInt()); };
    return Bind(Add(id, combo, label), &QComboBox::currentIndexChanged, value, write, read);
}

Field<XComboBox> Form::ChoiceOfTexts(int id, const UiText& label, Bound<QString> value, const UiTexts& items)
{
    const auto write = [](XComboBox* box, const QString& text) { box->setCurrentIndex(box->findText(text)); };
    const auto read = [](const XComboBox* box) {
        return box->currentIndex() >= 0 ? std::optional(box->currentText()) : std::nullopt;
    };
    return Bind(Add(id, NewComboBox(items), label), &QComboBox::currentIndexChanged, value, write, read);
}

Field<RadioGroup> Form::Radios(const UiText& label, Bound<int> index, const std::vector<RadioItem>& items,
                               Qt::Orientation orientation)
{
    const auto read = [](const RadioGroup* group) { return IfSelected(group->Index(), group->Index()); };
    return Bind(Add(NoId, new RadioGroup(items, orientation), label), &RadioGroup::IndexChanged, index,
                &RadioGroup::SetIndex, read);
}

Field<QListWidget> Form::List(int id, const UiText& label, Bound<int> index, const UiTexts& items)
{
    auto* list = new QListWidget;
    list->setUniformItemSizes(true);
    list->addItems(items);
    const auto write = [](QListWidget* box, int row) { box->setCurrentRow(row, QItemSelectionModel::ClearAndSelect); };
    const auto read = [](const QListWidget* box) {
        return box->selectionModel()->hasSelection() ? box->currentRow() : -1;
    };
    return Bind(Add(id, list, label), &QListWidget::itemSelectionChanged, index, write, read);
}

Field<XDateTimeCtrl> Form::Date(int id, const UiText& label, Bound<QDate> value)
{
    return Bind(Add(id, new XDateTimeCtrl, label), &QDateEdit::dateChanged, value, &QDateEdit::setDate,
                &QDateEdit::date);
}

Field<XColorButton> Form::Colour(int id, const UiText& label, Bound<Color> value)
{
    const auto write = [](XColorButton* button, Color colour) { button->SetColour(ToQColor(colour)); };
    const auto read = [](const XColorButton* button) { return ToColor(button->Colour()); };
    return Bind(Add(id, new XColorButton, label), &XColorButton::ColourChosen, value, write, read);
}

Field<XButton> Form::Button(int id, const UiText& caption, std::function<void()> onClick, Icon icon)
{
    const Field<XButton> field = Add(id, new XButton(caption));
    field->SetBitmap(icon);
    // Buttons below each other share one width.
    if (qobject_cast<QGridLayout*>(m_container->layout()))
        field.State().cell->layout()->setAlignment({});
    if (onClick)
        field.OnChange(std::move(onClick));
    FieldState& state = field.State();
    QObject::connect(field, &QPushButton::clicked, state.host->SignalContext(),
                     [&state] { state.host->OnFieldChanged(state); });
    return field;
}

Field<XButton> Form::BrowseButton(int id, std::function<void()> onClick)
{
    const Field<XButton> field = Button(id, "...", std::move(onClick));
    field->dropDownMarker = true;
    field->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    return field;
}

Field<XStatic> Form::Label(const UiText& text, int id)
{
    auto* label = new XStatic(text);
    label->setWordWrap(text.size() > LongestUnwrappedLabel);
    const Field<XStatic> field = Add(id, label);
    field.State().cell->layout()->setAlignment({});
    return field;
}

Field<XStatic> Form::Display(int id, const UiText& label, const UiText& text)
{
    auto* display = new XStatic(text);
    display->setFrameStyle(int{QFrame::Panel} | QFrame::Sunken);
    display->setMargin(2);
    display->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    return Add(id, display, label);
}
