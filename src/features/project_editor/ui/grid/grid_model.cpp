#include "features/project_editor/ui/grid/grid_model.h"

#include <algorithm>

GridModel::GridModel(std::shared_ptr<ConfigSession> session, QObject* parent)
    : QAbstractTableModel(parent), m_session(std::move(session))
{
    Reload();
}

int GridModel::PositionOf(ConfigColumn column) const
{
    const auto found = std::ranges::find(m_columnOrder, column);
    return found == m_columnOrder.end() ? -1 : static_cast<int>(found - m_columnOrder.begin());
}

void GridModel::Reload()
{
    std::vector<ConfigColumn> order = GetColumnOrder(m_session->editProject->settings.columns);
    if (order == m_columnOrder && m_rowCount == m_session->Channels().Count())
        return;
    beginResetModel();
    m_columnOrder = std::move(order);
    m_rowCount = m_session->Channels().Count();
    endResetModel();
}

int GridModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : m_rowCount;
}

int GridModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_columnOrder.size());
}

QVariant GridModel::data(const QModelIndex& index, int role) const
{
    const Channel* channel = ChannelAt(index);
    if (role != Qt::DisplayRole || !channel || !IsCellShown(*channel, ColumnAt(index.column())))
        return {};
    return GetCellText(*m_session, *channel, ColumnAt(index.column()));
}

QVariant GridModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal || section < 0 || section >= columnCount())
        return {};
    return GetColumnHeading(*m_session->editProject, ColumnAt(section));
}

Qt::ItemFlags GridModel::flags(const QModelIndex& index) const
{
    const Channel* channel = ChannelAt(index);
    if (!channel || !IsCellEnabled(*m_session, *channel, ColumnAt(index.column())))
        return Qt::NoItemFlags;
    const CellKind kind = GetCellKind(*m_session, ColumnAt(index.column()));
    const bool hasEditor = kind == CellKind::Text || kind == CellKind::List || kind == CellKind::EditableList;
    return hasEditor ? Qt::ItemIsEnabled | Qt::ItemIsEditable : Qt::ItemIsEnabled;
}
