#pragma once

#include <QDockWidget>

#include <memory>

class XView;

/// A docking bar that hosts an ordinary view, which fills it. GUI thread only.
class CViewBar : public QDockWidget {
public:
    /// Runs the view's initial update. The id becomes the objectName, under which the main window saves the docking.
    CViewBar(std::unique_ptr<XView> view, const QString& title, int controlId, QWidget* parent = nullptr);

    XView* View() const;
};
