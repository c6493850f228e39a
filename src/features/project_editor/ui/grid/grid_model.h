#pragma once

#include "features/project_editor/grid_cells.h"

#include <QAbstractTableModel>

/// The channels of a configuration as rows, and its visible columns in their order. It holds no values of its own.
class GridModel : public QAbstractTableModel {
public:
    explicit GridModel(std::shared_ptr<ConfigSession> session, QObject* parent = nullptr);

    ConfigSession& Session() const { return *m_session; }
    ConfigColumn ColumnAt(int position) const { return m_columnOrder[position]; }
    /// -1 for a hidden column.
    int PositionOf(ConfigColumn column) const;
    /// Null when a command has removed the row's channel and the model was not told yet.
    Channel* ChannelAt(const QModelIndex& index) const { return m_session->Channels().Find(index.row() + 1); }

    /// Follows a change of the number of channels or of the visible columns.
    void Reload();

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex& index) const override;

private:
    std::shared_ptr<ConfigSession> m_session;
    std::vector<ConfigColumn> m_columnOrder;
    int m_rowCount = 0;
};
