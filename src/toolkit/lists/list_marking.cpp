#include "toolkit/lists/list_marking.h"

#include "toolkit/dialogs/dialog_mark.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QPointer>

void MarkTimeSpan(XListCtrl& list, TimeRange span, const std::function<TimeValue(int row)>& timeOfRow)
{
    constexpr double RestOfSecond = 0.999;
    const QPointer<XListCtrl> alive(&list);
    DialogMark dialog(span.first, span.last);
    if (dialog.DoModal() != IdOk || !alive)
        return;

    const auto isInSpan = [&](int row) {
        const TimeValue time = timeOfRow(row);
        return time >= dialog.spanStart && time <= dialog.spanEnd + RestOfSecond;
    };
    QItemSelection rows; // in runs, as Qt is slow with many ranges
    for (int row = 0; row < list.GetItemCount(); ++row) {
        const int first = row;
        while (row < list.GetItemCount() && isInSpan(row))
            ++row;
        if (row > first)
            rows.select(list.model()->index(first, 0), list.model()->index(row - 1, list.GetColumnCount() - 1));
    }
    const bool mark = dialog.choice == DialogMark::Choice::Mark;
    list.selectionModel()->select(rows, mark ? QItemSelectionModel::Select : QItemSelectionModel::Deselect);
}
