#pragma once

#include "toolkit/forms/form.h"

class QGridLayout;

/// Fields in rows and columns under headings. Like Form a light handle. User-interface thread only.
///
///     FormTable table(*this, Body(), {"Level", "Value"});
///     table.Cell(0, 1).Number(IdValue, {}, value);
class FormTable {
public:
    /// The headings may be left out.
    FormTable(FormHost& host, Form area, const UiTexts& headings = {});

    /// The room for one field. Fill the cells in the order of the Tab key.
    Form Cell(int row, int column, int columnSpan = 1);

    /// Makes each column as wide as its widest cell in any of the tables, also while that cell's field is hidden.
    static void AlignColumns(std::initializer_list<const FormTable*> tables);

private:
    FormHost* m_host;
    QWidget* m_widget;
    QGridLayout* m_grid;
};
