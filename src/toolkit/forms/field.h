#pragma once

#include "toolkit/controls/ui_text.h"

#include <QAbstractButton>
#include <QPointer>

#include <algorithm>
#include <functional>
#include <limits>
#include <optional>
#include <vector>

class QLineEdit;

class Form;
class FormHost;

/// When a field is enabled or shown: any function, or a check box or radio button that is ticked and itself enabled.
class Condition {
public:
    template <class Function>
    requires std::is_invocable_r_v<bool, Function> Condition(Function function) : m_test(std::move(function)) {}

    template <class Button>
    requires std::is_convertible_v<Button, QAbstractButton*> Condition(Button button) : Condition(IsTicked(button)) {}

    bool operator()() const { return m_test(); }

private:
    static std::function<bool()> IsTicked(QAbstractButton* button);

    std::function<bool()> m_test;
};

/// What a number field takes.
struct NumberRule {
    enum class Kind {
        Integer,
        Float,
        Double
    };

    Kind kind = Kind::Double;
    double minimum = -std::numeric_limits<double>::infinity();
    double maximum = std::numeric_limits<double>::infinity();
    /// Whether the range is the dialog's own, and so worth naming when the text is no number at all.
    bool hasRange = false;
    /// Empty: as many as the value needs.
    std::optional<int> decimals;
    /// Empty: the standard message.
    QString message;

    template <class Number>
    static NumberRule For()
    {
        NumberRule rule;
        if constexpr (std::is_integral_v<Number>) {
            constexpr double LargestExactInteger = 9007199254740992.0;
            rule.kind = Kind::Integer;
            rule.minimum = std::max<double>(std::numeric_limits<Number>::min(), -LargestExactInteger);
            rule.maximum =
                std::min<double>(static_cast<double>(std::numeric_limits<Number>::max()), LargestExactInteger);
        } else if constexpr (std::is_same_v<Number, float>) {
            rule.kind = Kind::Float;
        }
        return rule;
    }
};

/// One entry of a form: its widgets, its exchange with a variable and its rules. Owned by the FormHost.
struct FieldState {
    /// Gives the message that refuses the entry, or nothing.
    using Check = std::function<std::optional<QString>()>;

    void SetEnabled(bool enabled);
    void SetVisible(bool visible);
    void AddUnit(const QString& unit);
    void SetWidth(int characters);
    void SetRange(double minimum, double maximum, const QString& message);
    void SetDecimals(int decimals);
    void SetMaxLength(int characters);
    void Require(const QString& message);
    void AddCheck(std::function<bool()> isValid, const QString& message);

    FormHost* host = nullptr;
    QPointer<QWidget> control;
    QWidget* label = nullptr;
    /// Holds the control and whatever stands beside it.
    QWidget* cell = nullptr;

    std::function<void()> load;
    std::function<void()> store;
    std::vector<Check> checks;
    NumberRule number;

    std::vector<Condition> enabledIf;
    std::vector<Condition> visibleIf;
    std::vector<std::function<void()>> changeHandlers;
};

/// What Form hands back for each entry: a pointer to the control that also takes the entry's options, in a chain.
/// Cheap to copy, and valid as long as the dialog.
template <class Control>
class Field {
public:
    Field() = default;
    Field(FieldState& state, Control* control) : m_state(&state), m_control(control) {}

    Control* operator->() const { return m_control; }
    Control& operator*() const { return *m_control; }
    operator Control*() const { return m_control; }
    FieldState& State() const { return *m_state; }

    /// Number and spin fields: refuses other values, with `message` or the standard one.
    Field Range(double minimum, double maximum, const UiText& message = {}) const
    {
        m_state->SetRange(minimum, maximum, message);
        return *this;
    }

    Field Decimals(int decimals) const
    {
        m_state->SetDecimals(decimals);
        return *this;
    }

    /// Text fields: the most characters that can be typed.
    Field MaxLength(int characters) const
    {
        m_state->SetMaxLength(characters);
        return *this;
    }

    /// Text fields: refuses a blank entry.
    Field Required(const UiText& message = {}) const
    {
        m_state->Require(message);
        return *this;
    }

    /// Refuses the entry with `message` unless `isValid`. It runs before anything is stored, so it reads controls.
    Field Check(std::function<bool()> isValid, const UiText& message) const
    {
        m_state->AddCheck(std::move(isValid), message);
        return *this;
    }

    /// A text after the control.
    Field Unit(const UiText& unit) const
    {
        m_state->AddUnit(unit);
        return *this;
    }

    /// A fixed width, in digits.
    Field Width(int characters) const
    {
        m_state->SetWidth(characters);
        return *this;
    }

    /// Rules cover the label and what stands beside the control. They are tested anew whenever a field changes;
    /// several must all hold. A disabled or hidden field refuses nothing: if its entry is wrong, it is not stored.
    Field EnabledIf(Condition condition) const
    {
        m_state->enabledIf.push_back(std::move(condition));
        return *this;
    }

    Field VisibleIf(Condition condition) const
    {
        m_state->visibleIf.push_back(std::move(condition));
        return *this;
    }

    /// Called after the control's value has changed, but not while the form loads it.
    Field OnChange(std::function<void()> handler) const
    {
        m_state->changeHandlers.push_back(std::move(handler));
        return *this;
    }

    /// For a field without rules; label included.
    Field SetEnabled(bool enabled) const
    {
        m_state->SetEnabled(enabled);
        return *this;
    }

    Field SetVisible(bool visible) const
    {
        m_state->SetVisible(visible);
        return *this;
    }

private:
    FieldState* m_state = nullptr;
    Control* m_control = nullptr;
};

/// The control itself if it is an edit, the edit of a combo box, or null.
QLineEdit* LineEditOf(QWidget* control);
