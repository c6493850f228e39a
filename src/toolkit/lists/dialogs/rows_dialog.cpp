#include "toolkit/lists/dialogs/rows_dialog.h"

#include "toolkit/lists/dialogs/dialog_list.h"

namespace {

constexpr int CellPadding = 40;
constexpr int WidestColumn = 400;

int ColumnWidth(const RowsPrompt& prompt, int column, const QFontMetrics& metrics)
{
    int width = metrics.horizontalAdvance(prompt.columns[column]);
    for (const QStringList& row : prompt.rows)
        width = std::max(width, metrics.horizontalAdvance(row.value(column)));
    return std::min(width + CellPadding, WidestColumn);
}

} // namespace

RowsDialog::RowsDialog(const RowsPrompt& prompt, QWidget* parent)
    : XDialog(prompt.caption.isEmpty() ? "Select items" : prompt.caption, parent)
{
    XListCtrl* list = Body().Add(IdList, new DialogListCtrl);
    list->gridLines = true;
    list->highlightSelection = !prompt.checkBoxes;
    if (!prompt.checkBoxes)
        list->setSelectionMode(QAbstractItemView::ExtendedSelection);
    for (int column = 0; column < prompt.columns.size(); ++column)
        list->AddColumn(prompt.columns[column], ColumnWidth(prompt, column, list->fontMetrics()));
    for (const QStringList& cells : prompt.rows) {
        const int row = list->AddRow(cells);
        if (prompt.checkBoxes)
            list->SetCellCheck(row, 0, prompt.preselected.contains(row));
        else if (prompt.preselected.contains(row))
            list->selectionModel()->select(list->model()->index(row, 0),
                                           QItemSelectionModel::Select | QItemSelectionModel::Rows);
    }

    AddExchange({}, [this, list, ticked = prompt.checkBoxes] {
        chosenRows.clear();
        for (int row = 0; row < list->GetItemCount(); ++row) {
            if (ticked ? list->IsCellChecked(row, 0) : list->IsRowSelected(row))
                chosenRows << row;
        }
    });
}
