#include "toolkit/forms/radio_group.h"

#include "toolkit/controls/control_id.h"

#include <QBoxLayout>

RadioGroup::RadioGroup(const std::vector<RadioItem>& items, Qt::Orientation orientation, QWidget* parent)
    : QWidget(parent)
{
    auto* layout =
        new QBoxLayout(orientation == Qt::Vertical ? QBoxLayout::TopToBottom : QBoxLayout::LeftToRight, this);
    layout->setContentsMargins({});
    for (const RadioItem& item : items) {
        auto* button = new QRadioButton(item.caption);
        SetControlId(*button, item.id);
        m_buttons.addButton(button, layout->count());
        layout->addWidget(button);
    }
    connect(&m_buttons, &QButtonGroup::idToggled, this, [this](int index, bool chosen) {
        if (chosen)
            emit IndexChanged(index);
    });
}

int RadioGroup::Index() const
{
    return m_buttons.checkedId();
}

void RadioGroup::SetIndex(int index)
{
    if (QRadioButton* button = Button(index)) {
        button->setChecked(true);
    } else if (QAbstractButton* chosen = m_buttons.checkedButton()) {
        m_buttons.setExclusive(false);
        chosen->setChecked(false);
        m_buttons.setExclusive(true);
    }
}

QRadioButton* RadioGroup::Button(int index) const
{
    return static_cast<QRadioButton*>(m_buttons.button(index));
}
