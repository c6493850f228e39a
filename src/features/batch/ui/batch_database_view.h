#pragma once

#include "features/batch/ui/batch_list_model.h"

#include <QDockWidget>
#include <QTimer>

class QMainWindow;
class QSplitter;
class QTreeView;
class QTreeWidget;
class QTreeWidgetItem;

/// The bar that shows the current batch database: its directories, and the batches in and below the chosen one.
class BatchDatabaseView : public QDockWidget {
public:
    enum : int {
        IdBar = 3903,
        IdTree = 3904,
        IdList = 3905,
    };

    explicit BatchDatabaseView(QMainWindow& mainFrame);

    /// Shows the current database as the logged-in user may see it, or hides when there is none.
    void Refresh();

protected:
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void BuildTree();
    void FillList();
    QString ChosenDirectory() const;
    std::optional<BatchFileInfo> ChosenRecord() const;
    void ShowContextMenu(const QPoint& position);

    QMainWindow& m_mainFrame;
    QSplitter* m_splitter;
    QTreeWidget* m_tree;
    QTreeView* m_list;
    BatchListModel* m_model;
    std::shared_ptr<const BatchDatabaseContent> m_content;
    QTimer m_watchTimer;
};

/// What a double click does: opens the batch, and the windows that the settings name.
void ShowBatch(const BatchFileInfo& record);
