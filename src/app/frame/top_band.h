#pragma once

#include "toolkit/bars/top_bar.h"

class QMainWindow;
class QToolBar;

/// The top bar in its place: behind the toolbars at the top of the main window, which it keeps from filling their row.
class TopBand : public CTopBarWnd {
public:
    TopBand(QMainWindow& frame, QToolBar& mainToolBar);

    /// For each toolbar that may dock at the top.
    void Watch(QToolBar& bar);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    bool IsAtTop(QToolBar& bar) const;
    void Arrange();

    QMainWindow& m_frame;
    QList<QPointer<QToolBar>> m_bars;
    bool m_arrangePending = false;
};
