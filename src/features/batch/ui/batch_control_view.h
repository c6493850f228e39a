#pragma once

#include "features/batch/session/session_info.h"

#include <QDockWidget>
#include <QTimer>

class QMainWindow;
class QTableWidget;

/// The bar with a row for each unit of the session: its state, its batches and its buttons.
class BatchControlView : public QDockWidget {
public:
    enum Column {
        UnitColumn,
        StateColumn,
        BatchColumn,
        StartColumn,
        DurationColumn,
        NextColumn,
        PrepareColumn,
        StartButtonColumn,
        StopColumn,
        MessageColumn,
        TextColumn,
    };
    static constexpr int IdBar = 3901;
    static constexpr int IdTable = 3902;
    static constexpr int ButtonId(int unit, Column column) { return 10000 + 10 * unit + column; }

    explicit BatchControlView(QMainWindow& mainFrame);

    void Show(bool show);
    /// A negative unit means all.
    void UpdateUnit(int unit);

private:
    void Dock(const BatchSessionInfo& session);
    void AddRow(int unit);
    void FillRow(const BatchSessionInfo& session, int unit);
    void EnableButtons(const BatchSessionInfo& session, int unit);

    QMainWindow& m_mainFrame;
    QTableWidget* m_table;
    QTimer m_timer;
};
