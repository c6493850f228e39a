#pragma once

#include "engine/project/windows/live_settings.h"
#include "toolkit/forms/form.h"

/// The two drop-down lists for the cells of a bar or solo window.
struct CellGridFields {
    static constexpr int IdColumns = 3603;
    static constexpr int IdLines = 3605;

    CellGridFields(Form form, CellGrid& grid)
        : columns(form.ChoiceOfValues(IdColumns, "Items in one line (X):", grid.columns,
                                      NumberItems(1, CellGrid::MaxColumns))),
          lines(form.ChoiceOfValues(IdLines, "Number of lines (Y):", grid.lines, NumberItems(1, CellGrid::MaxLines)))
    {
    }

    Field<XComboBox> columns;
    Field<XComboBox> lines;
};
