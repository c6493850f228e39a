#include "toolkit/lists/dialogs/dialog_list.h"

#include "common/system/gui_call.h"
#include "toolkit/dialogs/select_lines_dialog.h"

#include <QHeaderView>
#include <QScrollBar>

#include <algorithm>

DialogListCtrl::DialogListCtrl()
{
    keyboardNavigation = true;
}

QSize DialogListCtrl::sizeHint() const
{
    constexpr int LeastWidth = 200;
    constexpr int GreatestWidth = 1000;
    constexpr int Height = 300;
    const int width = horizontalHeader()->length() + verticalScrollBar()->sizeHint().width() + 2 * frameWidth();
    return {std::clamp(width, LeastWidth, GreatestWidth), Height};
}

bool DialogListCtrl::OnColumnClick(int column)
{
    if (!onColumnClick)
        return true;
    // Later, so that the header has finished with the click before a dialog opens.
    PostToGuiThread(*this, [this, column] { onColumnClick(column); });
    return false;
}

void ChooseCheckedRows(XListCtrl& list)
{
    const int count = list.GetItemCount();
    std::vector<std::uint8_t> checks;
    for (int row = 0; row < count; ++row)
        checks.push_back(list.IsCellChecked(row, 0));

    SelectLinesOptions options;
    options.flags = {SelectLinesFlag::PresetRange, SelectLinesFlag::OfferUnselect};
    options.firstLine = 1;
    options.lastLine = count;
    if (!ShowSelectLinesDialog(checks, count, options).applied)
        return;
    for (int row = 0; row < count; ++row)
        list.SetCellCheck(row, 0, checks.at(static_cast<std::size_t>(row)) != 0);
}
