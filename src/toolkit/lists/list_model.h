#pragma once

#include "toolkit/lists/list_cell_info.h"

#include <QAbstractTableModel>

#include <deque>
#include <functional>

class XListCtrl;

struct ListColumn {
    QString heading;
    Qt::Alignment alignment;
    bool headerCheck = false;
    // Counted as cells change, so that filling a column of check boxes takes linear time.
    int checkBoxCount = 0;
    int checkedCount = 0;
};

/// The rows and columns of an XListCtrl. Cells are changed in place; the list repaints itself.
class ListModel : public QAbstractTableModel {
public:
    using QAbstractTableModel::QAbstractTableModel;

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

    /// Null when out of range.
    ListColumn* Column(int column);
    ListRow* Row(int row);
    ListCellInfo* Cell(int row, int column);

    void InsertColumn(int column, const ListColumn& info);
    /// A view pays for every row behind a change. Unless it has `tracked` rows (a selection, an editor), it is told of
    /// a change at the end instead, which comes to the same.
    void InsertRow(int row, ListRow&& info, bool tracked);
    /// To an empty list. `make` gives a row its cells when it is first asked for, and may then change them.
    void SetLateRows(int count, std::function<void(int row, ListRow&)> make);
    void RemoveRow(int row, bool tracked);
    void RemoveAllRows();
    void RemoveAllColumns();
    void Sort(const std::function<bool(const ListRow&, const ListRow&)>& isBefore);
    /// Without regard to case. The column must exist.
    void SortByText(int column, Qt::SortOrder order);
    /// The cell must exist.
    void SetCheckState(int row, int column, int state);

private:
    /// `order` holds the present position of each row to come.
    void Reorder(const std::vector<std::size_t>& order);
    void Count(int column, const ListCellInfo& cell, int delta);
    void MakeLateRows();

    std::vector<ListColumn> m_columns;
    std::deque<ListRow> m_rows; ///< Logs grow at either end.
    std::function<void(int, ListRow&)> m_makeRow;
};

/// Gives an empty list rows that `fill` sets when somebody first looks at them: a log may have millions. Whatever
/// changes their number or order, or that of the columns, fills them all.
void SetLateRows(XListCtrl& list, int count, std::function<void(int row)> fill);
