#include "features/scripting/ui/dialog_universal_input.h"

#include "common/connector.h"
#include "engine/hooks/plugin_hooks.h"
#include "toolkit/controls/control_id.h"
#include "toolkit/controls/small_controls.h"
#include "toolkit/controls/x_button.h"
#include "toolkit/controls/x_combo_box.h"
#include "toolkit/controls/x_edit.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QGroupBox>
#include <QKeyEvent>
#include <QRadioButton>
#include <QScopedValueRollback>

#include <set>

namespace {

constexpr int IndexMask = 0xFFF;
constexpr int FontPixels = 12;
constexpr QSize SmallestSize{200, 80};
constexpr QSize LargestSize{8000, 8000};

// The flags of all controls, then those of one kind each.
constexpr int BoldFlag = 0x1000;
constexpr int DisabledFlag = 0x2000;
constexpr int DigitsFlag = 0x1;
constexpr int RightFlag = 0x2;
constexpr int CentredFlag = 0x4;
constexpr int FocusFlag = 0x8;
constexpr int LongDateFlag = 0x1;
constexpr int TimeFlag = 0x2;
constexpr int EditableFlag = 0x4000;
constexpr int CheckedFlag = 0x1;
constexpr int NewGroupFlag = 0x2;

InputKind KindOf(int id)
{
    return static_cast<InputKind>(id & ~IndexMask);
}

/// -1 while the field holds another text than the item's.
int SelectedIndex(const QComboBox& combo)
{
    return combo.currentText() == combo.itemText(combo.currentIndex()) ? combo.currentIndex() : -1;
}

void SetChecked(QAbstractButton& button, bool on)
{
    // An exclusive group would not let its one checked button go.
    QButtonGroup* group = on ? nullptr : button.group();
    if (group)
        group->setExclusive(false);
    button.setChecked(on);
    if (group)
        group->setExclusive(true);
}

} // namespace

DialogUniversalInput::DialogUniversalInput(QWidget* parent) : XDialog("Dialog", parent, DialogButtons::None)
{
    AddButton(IdOk, "OK", [this] { accept(); });
    AddButton(
        IdCancel, "Cancel", [this] { reject(); }, ButtonPlace::Main);
    FindControl<QPushButton>(*this, IdOk)->setDefault(true);
}

void DialogUniversalInput::InitLayout(const QString& title, QSize size, bool ignoresEnter)
{
    m_ignoresEnter = ignoresEnter;
    setWindowTitle(title);
    size = size.expandedTo(SmallestSize).boundedTo(LargestSize);
    resize(size);
    setFixedSize(size);
}

template <class Control>
Control* DialogUniversalInput::Find(int id) const
{
    const auto found = m_items.find(id);
    return found != m_items.end() ? dynamic_cast<Control*>(found->second.control) : nullptr;
}

int DialogUniversalInput::Add(InputKind kind, QWidget* control, const QRect& place, int flags, const QVariant& state)
{
    if (m_counts[kind] > IndexMask) {
        delete control;
        return 0;
    }
    const int id = static_cast<int>(kind) + m_counts[kind]++;
    QFont lettering = font();
    lettering.setPixelSize(FontPixels);
    lettering.setWeight(flags & BoldFlag ? QFont::DemiBold : QFont::Normal);
    control->setFont(lettering);
    control->setGeometry(place);
    control->setEnabled(kind == InputKind::GroupBox || !(flags & DisabledFlag));
    control->setAttribute(Qt::WA_TransparentForMouseEvents, kind == InputKind::GroupBox || kind == InputKind::Text);
    control->show();
    SetControlId(*control, id);
    m_items[id] = {control, state};
    m_ids.push_back(id);
    return id;
}

int DialogUniversalInput::AddText(const QString& text, const QRect& place, int flags)
{
    auto* label = new XStatic(text, this);
    label->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    label->setWordWrap(true);
    return Add(InputKind::Text, label, place, flags);
}

int DialogUniversalInput::AddEdit(const QRect& place, int flags)
{
    auto* edit = new XEdit(this);
    if (flags & DigitsFlag)
        edit->AcceptDigitsOnly();
    if (flags & (RightFlag | CentredFlag))
        edit->setAlignment((flags & RightFlag ? Qt::AlignRight : Qt::AlignHCenter) | Qt::AlignVCenter);
    connect(edit, &QLineEdit::textChanged, this, &DialogUniversalInput::CheckDependencies);
    const int id = Add(InputKind::Edit, edit, place, flags);
    if (flags & FocusFlag)
        m_firstFocus = Find(id);
    return id;
}

int DialogUniversalInput::AddDateTime(const QDateTime& time, const QRect& place, int flags)
{
    QDateTimeEdit* picker = nullptr;
    if ((flags & TimeFlag) && !(flags & LongDateFlag)) {
        picker = new XTimeCtrl(this);
        picker->setTime(time.time());
    } else {
        picker = new XDateTimeCtrl(this);
        picker->setDate(time.date());
        if (flags & LongDateFlag)
            picker->setDisplayFormat(locale().dateFormat(QLocale::LongFormat));
    }
    const int id = Add(InputKind::DateTime, picker, place, flags);
    if (id != 0)
        m_items[id].givenTime = time;
    return id;
}

int DialogUniversalInput::AddSelection(const QRect& place, int flags)
{
    auto* combo = new XComboBox(this);
    if (flags & EditableFlag)
        combo->MakeEditable(false);
    connect(combo, &QComboBox::currentIndexChanged, this, &DialogUniversalInput::CheckDependencies);
    connect(combo, &QComboBox::editTextChanged, this, &DialogUniversalInput::CheckDependencies);
    // A height that is given may be meant for the open list.
    return Add(InputKind::Selection, combo, {place.topLeft(), QSize(place.width(), combo->sizeHint().height())}, flags,
               -1);
}

int DialogUniversalInput::AddToggle(InputKind kind, QAbstractButton* button, const QRect& place, const QString& text,
                                    int flags)
{
    button->setText(text);
    button->setChecked(flags & CheckedFlag);
    connect(button, &QAbstractButton::clicked, this, &DialogUniversalInput::CheckDependencies);
    return Add(kind, button, place, flags, button->isChecked());
}

int DialogUniversalInput::AddCheckBox(const QRect& place, const QString& text, int flags)
{
    return AddToggle(InputKind::CheckBox, new QCheckBox(this), place, text, flags);
}

int DialogUniversalInput::AddRadioButton(const QRect& place, const QString& text, int flags)
{
    if (!m_radioGroup || (flags & NewGroupFlag))
        m_radioGroup = new QButtonGroup(this);
    auto* button = new QRadioButton(this);
    m_radioGroup->addButton(button);
    return AddToggle(InputKind::RadioButton, button, place, text, flags);
}

int DialogUniversalInput::AddGroupBox(const QRect& place, const QString& text, int flags)
{
    const int id = Add(InputKind::GroupBox, new QGroupBox(text, this), place, flags);
    if (QWidget* box = Find(id))
        box->lower();
    return id;
}

QVariant DialogUniversalInput::Stored(int id, InputKind kind) const
{
    return KindOf(id) == kind && m_items.contains(id) ? m_items.at(id).state : QVariant();
}

int DialogUniversalInput::GetSelection(int id) const
{
    const auto* combo = Find<QComboBox>(id);
    if (!combo)
        return -1;
    const int stored = m_items.at(id).state.toInt();
    return stored >= 0 ? stored : combo->findText(combo->currentText());
}

QString DialogUniversalInput::GetSelectionText(int id) const
{
    const auto* combo = Find<QComboBox>(id);
    return combo ? combo->currentText() : QString();
}

bool DialogUniversalInput::AddSelectionString(int id, const QString& text)
{
    auto* combo = Find<QComboBox>(id);
    if (!combo)
        return false;
    const int before = combo->currentIndex();
    AddComboItemIndexed(*combo, text);
    if (before < 0)
        combo->setCurrentIndex(combo->isEnabledTo(this) ? 0 : -1);
    return true;
}

bool DialogUniversalInput::SetCheckStatus(int id, int state)
{
    auto* box = Find<QCheckBox>(id);
    if (!box)
        return false;
    m_items[id].state = state != 0;
    box->setChecked(state != 0);
    return true;
}

bool DialogUniversalInput::SetEditText(int id, const QString& text)
{
    auto* edit = Find<XEdit>(id);
    if (!edit)
        return false;
    m_items[id].state = text;
    edit->setText(text);
    return true;
}

bool DialogUniversalInput::SetEditTextLength(int id, int length)
{
    auto* edit = Find<XEdit>(id);
    if (edit)
        edit->LimitText(length > 0 ? length : edit->maxLength());
    return edit;
}

bool DialogUniversalInput::SetSelection(int id, int index)
{
    auto* combo = Find<QComboBox>(id);
    if (!combo)
        return false;
    const bool exists = index >= 0 && index < combo->count();
    combo->setCurrentIndex(exists ? index : -1);
    return exists;
}

bool DialogUniversalInput::SetSelectionText(int id, const QString& text)
{
    auto* combo = Find<QComboBox>(id);
    if (!combo)
        return false;
    if (const int index = combo->findText(text); index >= 0)
        combo->setCurrentIndex(index);
    combo->setEditText(text);
    return true;
}

bool DialogUniversalInput::SetSelectionTextLength(int id, int length)
{
    const auto* combo = Find<QComboBox>(id);
    if (QLineEdit* edit = combo ? combo->lineEdit() : nullptr)
        LimitTypedText(*edit, length > 0 ? length : edit->maxLength());
    return combo;
}

void DialogUniversalInput::OnInitDialog()
{
    QList<QWidget*> stops;
    for (const int id : m_ids) {
        if (Find(id)->focusPolicy() & Qt::TabFocus)
            stops += Find(id);
    }
    stops << FindControl(*this, IdOk) << FindControl(*this, IdCancel);
    for (int next = 1; next < stops.size(); ++next)
        setTabOrder(stops[next - 1], stops[next]);
    if (m_firstFocus)
        stops.prepend(m_firstFocus);
    const auto usable = [this](const QWidget* stop) { return stop->isEnabledTo(this) && stop->isVisibleTo(this); };
    if (const auto first = std::ranges::find_if(stops, usable); first != stops.end())
        (*first)->setFocus();
}

QVariant DialogUniversalInput::CurrentState(int id, const Item& item)
{
    if (const auto* button = dynamic_cast<QAbstractButton*>(item.control))
        return button->isChecked();
    if (const auto* combo = dynamic_cast<QComboBox*>(item.control))
        return SelectedIndex(*combo);
    if (const auto* clock = dynamic_cast<QTimeEdit*>(item.control))
        return QDateTime(item.givenTime.date(), clock->time(), Qt::UTC);
    if (const auto* calendar = dynamic_cast<QDateEdit*>(item.control))
        return QDateTime(calendar->date(), item.givenTime.time(), Qt::UTC);
    return KindOf(id) == InputKind::Edit ? static_cast<QLineEdit*>(item.control)->text() : QVariant();
}

void DialogUniversalInput::OnOK()
{
    for (auto& [id, item] : m_items)
        item.state = CurrentState(id, item);
    XDialog::OnOK();
}

void DialogUniversalInput::keyPressEvent(QKeyEvent* event)
{
    if (!m_ignoresEnter || (event->key() != Qt::Key_Return && event->key() != Qt::Key_Enter))
        XDialog::keyPressEvent(event);
}

void DialogUniversalInput::ActivateDependencies()
{
    // A box that one of them checks may be the source of another.
    m_dependenciesActive = true;
    const auto checks = std::ranges::count(m_dependencies, DependencyAction::Check, &DependencyInfo::action);
    for (int pass = 0; pass <= checks; ++pass)
        CheckDependencies();
}

std::optional<bool> DialogUniversalInput::ConditionOf(const DependencyInfo& dependency) const
{
    const bool byText = !dependency.text.isEmpty();
    if (const auto* edit = Find<XEdit>(dependency.source))
        return byText ? edit->text() == dependency.text : edit->text().isEmpty() != (dependency.value > 0);
    if (const auto* combo = Find<QComboBox>(dependency.source))
        return byText ? combo->currentText() == dependency.text : SelectedIndex(*combo) + 1 == dependency.value;
    if (const auto* button = Find<QAbstractButton>(dependency.source); button && !byText)
        return int{button->isChecked()} == dependency.value;
    return std::nullopt;
}

void DialogUniversalInput::CheckDependencies()
{
    if (!m_dependenciesActive || m_checking)
        return;
    const QScopedValueRollback guard(m_checking, true);
    std::map<std::pair<int, DependencyAction>, bool> outcomes;
    std::set<std::pair<int, int>> metItems;
    bool condition = false;
    for (const DependencyInfo& dependency : m_dependencies) {
        if (!Find(dependency.source))
            continue;
        condition = ConditionOf(dependency).value_or(condition);
        // Several items of one selection, for one target, mean any of them.
        if (KindOf(dependency.source) == InputKind::Selection && dependency.text.isEmpty()) {
            if (condition)
                metItems.insert({dependency.source, dependency.target});
            condition = metItems.contains({dependency.source, dependency.target});
        }
        outcomes[{dependency.target, dependency.action}] = condition;
    }
    for (const auto& [role, holds] : outcomes)
        Apply(role.first, role.second, holds);
    Connected<PluginHooks>().DLLUniversalInput(this, m_ids);
}

void DialogUniversalInput::Apply(int target, DependencyAction action, bool condition)
{
    QWidget* control = Find(target);
    if (control && action == DependencyAction::Show)
        control->setVisible(condition);
    else if (control && action == DependencyAction::Enable)
        control->setEnabled(condition);
    else if (auto* button = Find<QAbstractButton>(target); button && action == DependencyAction::Check)
        SetChecked(*button, condition);
}
