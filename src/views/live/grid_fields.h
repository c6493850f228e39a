#pragma once

#include "ui/toolkit/forms/form.h"
#include "views/live/live_settings.h"

/// The numbers from `first` to `last` as entries of a drop-down list.
inline std::vector<ChoiceItem> NumberChoices(int first, int last)
{
    std::vector<ChoiceItem> items;
    for (int number = first; number <= last; ++number)
        items.emplace_back(QString::number(number), number);
    return items;
}

/// The two drop-down lists for the cells of a bar or solo window.
struct CellGridFields {
    static constexpr int IdColumns = 3603;
    static constexpr int IdLines = 3605;

    CellGridFields(Form form, CellGrid& grid)
        : columns(form.ChoiceOfValues(IdColumns, "Items in one line (X):", grid.columns,
                                      NumberChoices(1, CellGrid::MaxColumns))),
          lines(form.ChoiceOfValues(IdLines, "Number of lines (Y):", grid.lines, NumberChoices(1, CellGrid::MaxLines)))
    {
    }

    Field<XComboBox> columns;
    Field<XComboBox> lines;
};
