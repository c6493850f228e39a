#pragma once

#include <QPointer>
#include <QWidget>

/// The gradient band behind the main window's toolbar.
class CTopBarWnd : public QWidget {
public:
    using QWidget::QWidget;

    /// The columns that this window covers are not painted.
    QPointer<QWidget> excludedWindow;

protected:
    void paintEvent(QPaintEvent* event) override;
};
