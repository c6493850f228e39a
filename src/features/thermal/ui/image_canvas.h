#pragma once

#include "features/thermal/paint/thermal_image_renderer.h"
#include "toolkit/frames/tip_box.h"

#include <QElapsedTimer>
#include <QWidget>

class CProject;
class QScrollBar;
class ZoneEditor;
struct GraphInfoBar;

/// The image of a thermal window with its info bar, the scroll bars of the colour range and the box that tells the
/// temperature below the mouse. GUI thread only.
class ImageCanvas : public QWidget {
public:
    ImageCanvas(ThermoViewSettings settings, const GraphInfoBar& infoBar);

    /// After a change of the renderer's record.
    void ApplySettings();
    /// Shows the box once the mouse rests over the image. Call it while the image stands still.
    void UpdatePixelTip();
    /// Before another image is shown. The next box may stand at the same place.
    void HidePixelTip();
    QString TipText(const Point& pixel) const;

    ThermoImageRenderer renderer;
    /// For the texts in the info bar.
    CProject* project = nullptr;
    /// Edits zones with the mouse; null when they are only shown.
    ZoneEditor* zoneEditor = nullptr;
    /// Called before each image is drawn, and after it.
    std::function<void()> onBeforeDraw;
    std::function<void()> onDrawn;
    std::function<void()> onScaleDoubleClicked;

protected:
    void leaveEvent(QEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void SetUpRangeBars();
    void PlaceRangeBars();
    QRect DrawInfoBar(QPainter& painter) const;

    const GraphInfoBar& m_infoBar;
    QScrollBar* m_upperRange;
    QScrollBar* m_lowerRange;
    std::pair<float, float> m_rangeLimits;
    float m_rangeFactor = 1;
    TipBox m_tip;
    QPoint m_mouse;
    QPoint m_tipPlace;
    QElapsedTimer m_mouseRests;
};
