#include "toolkit/forms/field.h"

#include "common/format.h"
#include "toolkit/forms/form_host.h"

#include <QLayout>

namespace {

/// The room that a control needs beside its text: frame and button.
constexpr int ControlPadding = 30;

QString EnteredText(const QWidget* control)
{
    if (const auto* combo = qobject_cast<const QComboBox*>(control))
        return combo->currentText();
    if (const auto* lines = qobject_cast<const QPlainTextEdit*>(control))
        return lines->toPlainText();
    return control->property("text").toString();
}

} // namespace

std::function<bool()> Condition::IsTicked(QAbstractButton* button)
{
    return [button] { return button->isChecked() && button->isEnabledTo(button->window()); };
}

void FieldState::SetEnabled(bool enabled)
{
    for (QWidget* widget : {label, cell}) {
        if (widget)
            widget->setEnabled(enabled);
    }
}

void FieldState::SetVisible(bool visible)
{
    for (QWidget* widget : {label, cell}) {
        if (widget)
            widget->setVisible(visible);
    }
}

void FieldState::AddUnit(const QString& unit)
{
    cell->layout()->addWidget(new XStatic(unit));
}

void FieldState::SetWidth(int characters)
{
    control->setSizePolicy(QSizePolicy::Fixed, control->sizePolicy().verticalPolicy());
    if (auto* edit = dynamic_cast<XEdit*>(control.data()))
        edit->SetWidthInCharacters(characters);
    else
        control->setFixedWidth(characters * control->fontMetrics().horizontalAdvance('0') + ControlPadding);
}

void FieldState::SetRange(double minimum, double maximum, const QString& message)
{
    // Never wider than what the variable's type holds.
    number.minimum = number.hasRange ? minimum : std::max(minimum, number.minimum);
    number.maximum = number.hasRange ? maximum : std::min(maximum, number.maximum);
    number.hasRange = true;
    number.message = message;
    if (auto* spin = qobject_cast<QSpinBox*>(control))
        spin->setRange(static_cast<int>(minimum), static_cast<int>(maximum));
}

void FieldState::SetDecimals(int decimals)
{
    number.decimals = decimals;
    host->Load(*this);
}

void FieldState::SetMaxLength(int characters)
{
    if (QLineEdit* edit = LineEditOf(control))
        LimitTypedText(*edit, characters);
    else if (characters > 0)
        AddCheck([this, characters] { return EnteredText(control).size() <= characters; },
                 Format("Please enter no more than %d characters.", characters));
}

void FieldState::Require(const QString& message)
{
    AddCheck([this] { return !EnteredText(control).trimmed().isEmpty(); },
             message.isEmpty() ? "Please fill in this field." : message);
}

void FieldState::AddCheck(std::function<bool()> isValid, const QString& message)
{
    checks.push_back(
        [isValid = std::move(isValid), message] { return isValid() ? std::nullopt : std::optional(message); });
}

QLineEdit* LineEditOf(QWidget* control)
{
    if (const auto* combo = qobject_cast<QComboBox*>(control))
        return combo->lineEdit();
    return qobject_cast<QLineEdit*>(control);
}
