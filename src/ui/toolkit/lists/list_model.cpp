#include "ui/toolkit/lists/list_model.h"

#include <algorithm>

namespace {

template <class Container>
auto* ElementAt(Container& container, int index)
{
    return static_cast<std::size_t>(index) < container.size() ? &container[static_cast<std::size_t>(index)] : nullptr;
}

} // namespace

int ListModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_rows.size());
}

int ListModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_columns.size());
}

QVariant ListModel::data(const QModelIndex& index, int role) const
{
    const ListRow* row = role == Qt::DisplayRole ? ElementAt(m_rows, index.row()) : nullptr;
    const ListCellInfo* cell = row ? ElementAt(row->cells, index.column()) : nullptr;
    return cell ? WithoutAlignMarks(cell->text) : QVariant();
}

QVariant ListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    const ListColumn* column = orientation == Qt::Horizontal ? ElementAt(m_columns, section) : nullptr;
    if (column && role == Qt::DisplayRole)
        return WithoutAlignMarks(column->heading);
    if (column && role == Qt::TextAlignmentRole)
        return (column->alignment | Qt::AlignVCenter).toInt();
    return {};
}

ListColumn* ListModel::Column(int column)
{
    return ElementAt(m_columns, column);
}

ListRow* ListModel::Row(int row)
{
    return ElementAt(m_rows, row);
}

ListCellInfo* ListModel::Cell(int row, int column)
{
    ListRow* info = Row(row);
    return info ? ElementAt(info->cells, column) : nullptr;
}

void ListModel::InsertColumn(int column, const ListColumn& info)
{
    beginInsertColumns({}, column, column);
    m_columns.insert(m_columns.begin() + column, info);
    for (ListRow& row : m_rows) {
        ListCellInfo cell;
        if (!row.cells.empty())
            cell.backColor = row.cells.front().backColor;
        row.cells.insert(row.cells.begin() + column, std::move(cell));
    }
    endInsertColumns();
}

void ListModel::InsertRow(int row, ListRow&& info, bool tracked)
{
    const int position = tracked ? row : rowCount();
    beginInsertRows({}, position, position);
    m_rows.insert(m_rows.begin() + row, std::move(info));
    endInsertRows();
}

void ListModel::RemoveRow(int row, bool tracked)
{
    const int position = tracked ? row : rowCount() - 1;
    beginRemoveRows({}, position, position);
    for (int column = 0; column < columnCount(); ++column)
        Count(column, *Cell(row, column), -1);
    m_rows.erase(m_rows.begin() + row);
    endRemoveRows();
}

void ListModel::RemoveAllRows()
{
    if (m_rows.empty())
        return;
    // Not a reset, which would also forget the widths and the order of the columns.
    beginRemoveRows({}, 0, rowCount() - 1);
    m_rows.clear();
    for (ListColumn& column : m_columns)
        column.checkBoxCount = column.checkedCount = 0;
    endRemoveRows();
}

void ListModel::RemoveAllColumns()
{
    beginResetModel();
    m_rows.clear();
    m_columns.clear();
    endResetModel();
}

void ListModel::Sort(const std::function<bool(const ListRow&, const ListRow&)>& isBefore)
{
    struct Entry {
        ListRow* row;
        std::size_t position;
    };
    std::vector<Entry> order;
    order.reserve(m_rows.size());
    for (ListRow& row : m_rows)
        order.push_back({&row, order.size()});
    std::stable_sort(order.begin(), order.end(),
                     [&](const Entry& a, const Entry& b) { return isBefore(*a.row, *b.row); });

    emit layoutAboutToBeChanged({}, VerticalSortHint);
    std::deque<ListRow> sorted;
    std::vector<int> newPositions(order.size());
    for (const Entry& entry : order) {
        newPositions[entry.position] = static_cast<int>(sorted.size());
        sorted.push_back(std::move(*entry.row));
    }
    m_rows = std::move(sorted);

    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    for (const QModelIndex& old : before)
        after.append(index(newPositions[static_cast<std::size_t>(old.row())], old.column()));
    changePersistentIndexList(before, after);
    emit layoutChanged({}, VerticalSortHint);
}

void ListModel::SetCheckState(int row, int column, int state)
{
    ListCellInfo& cell = *Cell(row, column);
    Count(column, cell, -1);
    cell.checkState = static_cast<std::int8_t>(std::clamp(state, ListCellInfo::NoCheckBox, 1));
    Count(column, cell, +1);
}

void ListModel::Count(int column, const ListCellInfo& cell, int delta)
{
    ListColumn& info = *Column(column);
    if (cell.checkState != ListCellInfo::NoCheckBox)
        info.checkBoxCount += delta;
    if (cell.checkState > 0)
        info.checkedCount += delta;
}
