// The layout side of Form; its fields are in form_fields.cpp.

#include "toolkit/forms/form.h"

#include "toolkit/forms/form_host.h"

#include <QGridLayout>
#include <QGroupBox>
#include <QHBoxLayout>
#include <QTabWidget>

namespace {

constexpr int LabelColumn = 0;
constexpr int FieldColumn = 1;
constexpr int ColumnCount = 2;
constexpr QMargins GroupMargins{8, 5, 9, 8};
constexpr QMargins TabMargins{8, 8, 8, 8};

/// The alignment keeps entries together at the top or left, unless one of them wants the spare room.
void InstallLayout(QWidget& container, Qt::Orientation orientation)
{
    if (orientation == Qt::Vertical) {
        auto* grid = new QGridLayout(&container);
        grid->setColumnStretch(FieldColumn, 1);
        grid->setAlignment(Qt::AlignTop);
    } else {
        (new QHBoxLayout(&container))->setAlignment(Qt::AlignLeft);
    }
    container.layout()->setContentsMargins({});
}

bool WantsHeight(const QWidget& control)
{
    return control.sizePolicy().expandingDirections().testFlag(Qt::Vertical);
}

void AddToGrid(QGridLayout& grid, const FieldState& field)
{
    int row = grid.rowCount();
    if (field.label && !WantsHeight(*field.control)) {
        const bool isTall = field.control->sizeHint().height() > 2 * field.label->sizeHint().height() + 4;
        grid.addWidget(field.label, row, LabelColumn, isTall ? Qt::AlignTop : Qt::Alignment());
        grid.addWidget(field.cell, row, FieldColumn);
        return;
    }
    if (field.label)
        grid.addWidget(field.label, row++, LabelColumn, 1, ColumnCount);
    grid.addWidget(field.cell, row, LabelColumn, 1, ColumnCount);
}

} // namespace

UiTexts::UiTexts(std::initializer_list<UiText> texts) : QStringList(texts.begin(), texts.end()) {}

Form::Form(FormHost& host, QWidget& container, Qt::Orientation orientation) : Form(host.NewField(), container)
{
    m_area->cell = &container;
    InstallLayout(container, orientation);
}

Form::Form(FieldState& area, QWidget& container) : m_area(&area), m_container(&container) {}

Form Form::Group(const UiText& title, int id)
{
    auto* box = new QGroupBox(title);
    box->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    const Form group = Nest(id, {}, box, Qt::Vertical);
    box->layout()->setContentsMargins(GroupMargins);
    return group;
}

Form Form::Row(const UiText& label)
{
    return Nest(NoId, label, new QWidget, Qt::Horizontal);
}

Form Form::Column()
{
    return Nest(NoId, {}, new QWidget, Qt::Vertical);
}

Form Form::Tab(QTabWidget& tabs, const UiText& title)
{
    auto* page = new QWidget;
    const Form form(*m_area->host, *page);
    page->layout()->setContentsMargins(TabMargins);
    tabs.addTab(page, title);
    return form;
}

Form Form::EnabledIf(Condition condition)
{
    m_area->enabledIf.push_back(std::move(condition));
    return *this;
}

Form Form::VisibleIf(Condition condition)
{
    m_area->visibleIf.push_back(std::move(condition));
    return *this;
}

void Form::Separator()
{
    const bool vertical = qobject_cast<QGridLayout*>(m_container->layout());
    auto* line = new QFrame;
    line->setFrameStyle(int{vertical ? QFrame::HLine : QFrame::VLine} | QFrame::Sunken);
    if (vertical)
        line->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    Place(NoId, {}, line);
}

void Form::Stretch()
{
    if (auto* grid = qobject_cast<QGridLayout*>(m_container->layout()))
        grid->addItem(new QSpacerItem(0, 0, QSizePolicy::Minimum, QSizePolicy::Expanding), grid->rowCount(),
                      LabelColumn);
    else
        static_cast<QBoxLayout*>(m_container->layout())->addStretch();
}

FieldState& Form::Place(int id, const QString& label, QWidget* control)
{
    FieldState& field = m_area->host->NewField();
    SetControlId(*control, id);
    field.control = control;
    field.cell = new QWidget(m_container);
    InstallLayout(*field.cell, Qt::Horizontal);
    field.cell->layout()->addWidget(control);
    if (!label.isEmpty()) {
        auto* caption = new XStatic(label, m_container);
        caption->setBuddy(control);
        field.label = caption;
    }

    // The shortcut of a row's label leads to the first control in it.
    if (auto* rowLabel = qobject_cast<QLabel*>(m_area->label); rowLabel && rowLabel->buddy() == m_container)
        rowLabel->setBuddy(control);

    if (auto* grid = qobject_cast<QGridLayout*>(m_container->layout())) {
        AddToGrid(*grid, field);
    } else {
        if (field.label)
            m_container->layout()->addWidget(field.label);
        m_container->layout()->addWidget(field.cell);
    }
    return field;
}

Form Form::Nest(int id, const QString& label, QWidget* container, Qt::Orientation orientation)
{
    InstallLayout(*container, orientation);
    FieldState& area = Place(id, label, container);
    area.cell->layout()->setAlignment({});
    return {area, *container};
}

std::vector<ChoiceItem> NumberItems(int first, int last)
{
    std::vector<ChoiceItem> items;
    for (int number = first; number <= last; ++number)
        items.emplace_back(QString::number(number), number);
    return items;
}
