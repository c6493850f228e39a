#pragma once

#include "features/batch/database/batch_db_manager.h"

#include <QAbstractTableModel>

/// The rows of the database window's list.
class BatchListModel : public QAbstractTableModel {
public:
    enum Column {
        NameColumn,
        BatchColumn,
        NumberColumn,
        UnitColumn,
        StartColumn,
        EndColumn,
        StateColumn,
        InfoColumn,
        FileColumn,
        ColumnCount,
    };

    using QAbstractTableModel::QAbstractTableModel;

    /// `rows` point into `content`.
    void SetRecords(std::shared_ptr<const BatchDatabaseContent> content, std::vector<const BatchFileInfo*> rows);
    const BatchFileInfo& Record(int row) const { return *m_rows.at(row); }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return ColumnCount; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;

private:
    std::shared_ptr<const BatchDatabaseContent> m_content;
    std::vector<const BatchFileInfo*> m_rows;
    int m_sortColumn = StartColumn;
    Qt::SortOrder m_sortOrder = Qt::DescendingOrder;
};
