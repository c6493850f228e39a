#include "toolkit/lists/list_model.h"

#include <algorithm>
#include <string>

namespace {

template <class Container>
auto* ElementAt(Container& container, int index)
{
    return static_cast<std::size_t>(index) < container.size() ? &container[static_cast<std::size_t>(index)] : nullptr;
}

template <class Key>
struct SortEntry {
    Key key;
    std::size_t position;
};

template <class Key, class IsBefore>
std::vector<std::size_t> SortedPositions(std::vector<SortEntry<Key>>& entries, IsBefore isBefore)
{
    std::stable_sort(entries.begin(), entries.end(),
                     [&](const auto& a, const auto& b) { return isBefore(a.key, b.key); });
    std::vector<std::size_t> positions(entries.size());
    std::ranges::transform(entries, positions.begin(), &SortEntry<Key>::position);
    return positions;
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
    // It may have to be made first.
    const ListCellInfo* cell =
        role == Qt::DisplayRole ? const_cast<ListModel*>(this)->Cell(index.row(), index.column()) : nullptr;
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
    ListRow* info = ElementAt(m_rows, row);
    if (m_makeRow && info && info->cells.empty() && !m_columns.empty())
        m_makeRow(row, *info);
    return info;
}

ListCellInfo* ListModel::Cell(int row, int column)
{
    ListRow* info = Row(row);
    return info ? ElementAt(info->cells, column) : nullptr;
}

void ListModel::SetLateRows(int count, std::function<void(int row, ListRow&)> make)
{
    if (count <= 0)
        return;
    beginInsertRows({}, 0, count - 1);
    m_rows.resize(static_cast<std::size_t>(count));
    m_makeRow = std::move(make);
    endInsertRows();
}

void ListModel::MakeLateRows()
{
    for (int row = 0; m_makeRow && row < rowCount(); ++row)
        Row(row);
    m_makeRow = {};
}

void ListModel::InsertColumn(int column, const ListColumn& info)
{
    MakeLateRows();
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
    MakeLateRows();
    const int position = tracked ? row : rowCount();
    beginInsertRows({}, position, position);
    m_rows.insert(m_rows.begin() + row, std::move(info));
    endInsertRows();
}

void ListModel::RemoveRow(int row, bool tracked)
{
    MakeLateRows();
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
    m_makeRow = {};
    for (ListColumn& column : m_columns)
        column.checkBoxCount = column.checkedCount = 0;
    endRemoveRows();
}

void ListModel::RemoveAllColumns()
{
    beginResetModel();
    m_rows.clear();
    m_makeRow = {};
    m_columns.clear();
    endResetModel();
}

void ListModel::Sort(const std::function<bool(const ListRow&, const ListRow&)>& isBefore)
{
    MakeLateRows();
    std::vector<SortEntry<const ListRow*>> entries;
    entries.reserve(m_rows.size());
    for (const ListRow& row : m_rows)
        entries.push_back({&row, entries.size()});
    Reorder(SortedPositions(entries, [&](const ListRow* a, const ListRow* b) { return isBefore(*a, *b); }));
}

void ListModel::SortByText(int column, Qt::SortOrder order)
{
    MakeLateRows();
    // The texts are folded once and laid side by side: reaching each through its row would cost far more than
    // comparing.
    std::u16string folded;
    std::vector<std::size_t> starts{0};
    for (const ListRow& row : m_rows) {
        for (const QChar character : row.cells[static_cast<std::size_t>(column)].text)
            folded.push_back(character.toCaseFolded().unicode());
        starts.push_back(folded.size());
    }
    std::vector<SortEntry<std::u16string_view>> entries;
    entries.reserve(m_rows.size());
    for (std::size_t row = 0; row < m_rows.size(); ++row)
        entries.push_back({std::u16string_view(folded).substr(starts[row], starts[row + 1] - starts[row]), row});
    Reorder(order == Qt::AscendingOrder ? SortedPositions(entries, std::less{})
                                        : SortedPositions(entries, std::greater{}));
}

void ListModel::Reorder(const std::vector<std::size_t>& order)
{
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    std::deque<ListRow> sorted;
    std::vector<int> newPositions(order.size());
    for (const std::size_t position : order) {
        newPositions[position] = static_cast<int>(sorted.size());
        sorted.push_back(std::move(m_rows[position]));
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
