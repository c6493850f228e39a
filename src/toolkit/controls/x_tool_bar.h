#pragma once

#include <QToolBar>

class QMenu;

/// The program's toolbar: flat 16-pixel buttons on the dialog gradient.
class XToolBar : public QToolBar {
public:
    explicit XToolBar(const QString& title = {}, QWidget* parent = nullptr);

    /// Gives the button of `action` (added if it is not on the bar yet) an arrow that opens `menu`, which is not owned.
    void AddDropDownButton(QAction& action, QMenu& menu);
};
