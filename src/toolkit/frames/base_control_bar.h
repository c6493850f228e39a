#pragma once

#include "toolkit/frames/view_bar.h"

#include <optional>

class QMainWindow;

/// A docking bar without a title, which stays at its side and within its limits. It starts hidden. GUI thread only.
class BaseControlBar : public CViewBar {
public:
    BaseControlBar(std::unique_ptr<XView> view, int controlId, QMainWindow& mainFrame);

    /// Moves the bar to that side. The sizes are heights at the top and bottom, else widths. Without a maximum its
    /// edge cannot be dragged.
    void Dock(Qt::DockWidgetArea side, int size, std::optional<int> maximum);
    /// Takes the bar out of the main window's layout; it stays that window's child.
    void Undock();

protected:
    QMainWindow& MainFrame() const { return m_mainFrame; }
    void showEvent(QShowEvent* event) override;

private:
    void ApplyWantedSize();

    QMainWindow& m_mainFrame;
    Qt::Orientation m_direction = Qt::Vertical;
    std::optional<int> m_wantedSize; ///< a hidden bar cannot be sized
};
