#include "drivers/kit/ui/marked_list_ctrl.h"

#include "toolkit/dialogs/select_lines_dialog.h"

namespace {

constexpr Color MarkColor = 0x7878FF;

} // namespace

MarkedListCtrl::MarkedListCtrl()
{
    gridLines = true;
    headerChecks = false;
}

int MarkedListCtrl::AddNumberedRow()
{
    const int row = AddRow({QString::number(GetItemCount() + 1)});
    SetCellCheck(row, MarkColumn, 0);
    SetCellCheckColor(row, MarkColumn, MarkColor);
    return row;
}

void MarkedListCtrl::AskForMarks()
{
    std::vector<std::uint8_t> marks(GetItemCount());
    for (int row = 0; row < GetItemCount(); ++row)
        marks[row] = IsMarked(row);
    SelectLinesOptions options;
    options.flags = SelectLinesFlag::OfferUnselect;
    if (!ShowSelectLinesDialog(marks, GetItemCount(), options).applied)
        return;
    for (int row = 0; row < GetItemCount(); ++row)
        SetCellCheck(row, MarkColumn, marks[row] != 0);
}
