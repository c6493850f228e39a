#include "toolkit/forms/form_table.h"

#include "toolkit/forms/form_host.h"

#include <QGridLayout>

#include <map>

FormTable::FormTable(FormHost& host, Form area, const UiTexts& headings)
    : m_host(&host), m_widget(new QWidget), m_grid(new QGridLayout(m_widget))
{
    m_grid->setContentsMargins({});
    m_grid->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    area.Add(NoId, m_widget);
    for (int column = 0; column < headings.size(); ++column)
        m_grid->addWidget(new XStatic(headings[column]), 0, column);
}

Form FormTable::Cell(int row, int column, int columnSpan)
{
    auto* cell = new QWidget(m_widget);
    m_grid->addWidget(cell, row + 1, column, 1, columnSpan);
    return Form(*m_host, *cell, Qt::Horizontal);
}

void FormTable::AlignColumns(std::initializer_list<const FormTable*> tables)
{
    std::map<int, int> widths;
    for (const FormTable* table : tables) {
        for (int index = 0; index < table->m_grid->count(); ++index) {
            int row = 0;
            int column = 0;
            int rowSpan = 0;
            int columnSpan = 0;
            table->m_grid->getItemPosition(index, &row, &column, &rowSpan, &columnSpan);
            if (columnSpan == 1)
                widths[column] = std::max(widths[column], table->m_grid->itemAt(index)->widget()->sizeHint().width());
        }
    }
    for (const FormTable* table : tables) {
        // A widget of its own in each column, since the layout gives no spacing to one that is empty.
        const int row = table->m_grid->rowCount() - 1;
        for (const auto& [column, width] : widths) {
            auto* strut = new QWidget(table->m_widget);
            strut->setFixedSize(width, 0);
            table->m_grid->addWidget(strut, row, column);
        }
    }
}
