#include "toolkit/forms/form_host.h"

#include "toolkit/controls/window_helpers.h"

#include <QScopedValueRollback>
#include <QStackedWidget>
#include <QTabWidget>

namespace {

std::optional<QString> FindFault(const FieldState& field)
{
    for (const FieldState::Check& check : field.checks) {
        if (std::optional<QString> message = check())
            return message;
    }
    return std::nullopt;
}

bool AllHold(const std::vector<Condition>& conditions)
{
    return std::ranges::all_of(conditions, [](const Condition& condition) { return condition(); });
}

void ShowTabOf(QWidget* control)
{
    for (QWidget* page = control; page && !page->isWindow(); page = page->parentWidget()) {
        const auto* stack = qobject_cast<QStackedWidget*>(page->parentWidget());
        if (auto* tabs = stack ? qobject_cast<QTabWidget*>(stack->parentWidget()) : nullptr)
            tabs->setCurrentWidget(page);
    }
}

} // namespace

FormHost::~FormHost() = default;

void FormHost::LoadFields()
{
    for (std::size_t index = 0; index < m_fields.size(); ++index)
        Load(m_fields[index]);
    UpdateRules();
}

bool FormHost::SaveFields()
{
    UpdateRules();
    std::vector<FieldState*> right;
    for (FieldState& field : m_fields) {
        const std::optional<QString> fault = FindFault(field);
        if (!fault)
            right.push_back(&field);
        else if (IsInUse(field))
            return Refuse(field.control, *fault);
    }
    for (FieldState* field : right) {
        if (field->store)
            field->store();
    }
    return true;
}

void FormHost::UpdateRules()
{
    // A rule may depend on whether a later field is enabled, hence the second round.
    for (int round = 0; round < 2; ++round) {
        for (FieldState& field : m_fields) {
            if (!field.enabledIf.empty())
                field.SetEnabled(AllHold(field.enabledIf));
            if (!field.visibleIf.empty())
                field.SetVisible(AllHold(field.visibleIf));
        }
    }
}

void FormHost::AddExchange(std::function<void()> load, std::function<void()> store)
{
    FieldState& field = NewField();
    field.load = std::move(load);
    field.store = std::move(store);
    Load(field);
}

bool FormHost::Refuse(QWidget* control, const UiText& message)
{
    ShowTabOf(control);
    ShowMessage(message);
    if (control)
        FocusAndSelect(*control);
    return false;
}

XButton* FormHost::EnableControl(int id, bool enable)
{
    XButton* button = FindControl<XButton>(m_window, id);
    if (button) {
        button->dropDownMarker = true;
        button->rounded = false;
        button->setEnabled(enable);
        button->update();
    }
    return button;
}

XButton* FormHost::SetButtonBitmap(int id, Icon icon, int size)
{
    XButton* button = FindControl<XButton>(m_window, id);
    if (button)
        button->SetBitmap(icon, size);
    return button;
}

FieldState& FormHost::NewField()
{
    FieldState& field = m_fields.emplace_back();
    field.host = this;
    return field;
}

void FormHost::Load(FieldState& field)
{
    const QScopedValueRollback loading(m_loading, true);
    if (field.load)
        field.load();
}

void FormHost::OnFieldChanged(FieldState& field)
{
    if (m_loading)
        return;
    for (const std::function<void()>& handler : field.changeHandlers)
        handler();
    // While the form is being built, a rule may refer to a field that does not exist yet.
    if (m_window.isVisible())
        UpdateRules();
}

bool FormHost::IsInUse(const FieldState& field) const
{
    for (const QWidget* widget = field.control; widget && widget != &m_window; widget = widget->parentWidget()) {
        const bool isTabPage = qobject_cast<const QStackedWidget*>(widget->parentWidget());
        const bool hidden = widget->isHidden() && widget->testAttribute(Qt::WA_WState_ExplicitShowHide);
        if (widget->testAttribute(Qt::WA_ForceDisabled) || (hidden && !isTabPage))
            return false;
    }
    return true;
}
