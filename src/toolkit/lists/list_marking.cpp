#include "toolkit/lists/list_marking.h"

#include "toolkit/dialogs/dialog_mark.h"
#include "toolkit/lists/x_list_ctrl.h"

#include <QPointer>

namespace {

QStringList TextsOf(const XListCtrl& list, int row)
{
    QStringList texts;
    for (int column = 0; column < list.GetColumnCount(); ++column)
        texts += list.GetCellText(row, column);
    return texts;
}

} // namespace

void SelectRowsIf(XListCtrl& list, const std::function<bool(int row)>& isMeant, bool select)
{
    QItemSelection rows; // in runs, as Qt is slow with many ranges
    for (int row = 0; row < list.GetItemCount(); ++row) {
        const int first = row;
        while (row < list.GetItemCount() && isMeant(row))
            ++row;
        if (row > first)
            rows.select(list.model()->index(first, 0), list.model()->index(row - 1, list.GetColumnCount() - 1));
    }
    list.selectionModel()->select(rows, select ? QItemSelectionModel::Select : QItemSelectionModel::Deselect);
}

KeptSelection::KeptSelection(const XListCtrl& list)
{
    for (const int row : list.GetSelectedRows())
        ++m_counts[TextsOf(list, row)];
}

void KeptSelection::Restore(XListCtrl& list)
{
    const auto take = [&](int row) {
        const auto found = m_counts.isEmpty() ? m_counts.end() : m_counts.find(TextsOf(list, row));
        if (found == m_counts.end())
            return false;
        if (--*found == 0)
            m_counts.erase(found);
        return true;
    };
    if (!m_counts.isEmpty())
        SelectRowsIf(list, take);
    m_counts.clear();
}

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
    SelectRowsIf(list, isInSpan, dialog.choice == DialogMark::Choice::Mark);
}
