#pragma once

#include "common/geometry/rect.h"
#include "features/printing/paint/layout.h"

#include <QFont>

class QPainter;

/// Between a layout's millimetres and the designer's pixels. Lines keep their direction in a Rect.
struct PageGeometry {
    /// The room that the page needs at that zoom.
    static QSize PageArea(const Layout& layout, double zoom);

    /// The layout must outlive the geometry.
    PageGeometry(const Layout& shownLayout, double zoom, int clientWidth);

    Rect ItemToScreen(const LayoutItem& item) const;
    /// Each coordinate goes to the nearest grid line.
    void ScreenToItem(const Rect& rect, LayoutItem& item) const;
    // These two keep the size.
    Rect SnapToGrid(const Rect& rect) const;
    Rect KeepOnPage(const Rect& rect) const;
    QPoint ClampToPage(QPoint point) const;

    /// The page's height stands for that of the screen.
    QFont CreateDesignerItemFont(const LayoutItem& item) const;
    /// As ItemToScreen, but a text is as large as it is drawn.
    Rect ShownRect(const LayoutItem& item) const;
    int LegendRows(const LayoutItem& item) const;

    const Layout& layout;
    Rect pageRect;
};

/// An input field is marked by a question mark.
QString DesignerText(const LayoutItem& item);
/// The sheet with its shadow, and the items of that page.
void DrawDesignerPage(QPainter& painter, const PageGeometry& geometry, int page);
QStringList FrameTypeNames();
