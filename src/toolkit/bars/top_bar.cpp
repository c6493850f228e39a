#include "toolkit/bars/top_bar.h"

#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/widget_drawing.h"

#include <algorithm>

void CTopBarWnd::paintEvent(QPaintEvent* /*event*/)
{
    constexpr int GradientWidth = 700;
    QPainter painter(this);
    if (excludedWindow) {
        const int left = mapFromGlobal(excludedWindow->mapToGlobal(QPoint())).x();
        painter.setClipRegion(QRegion(rect()) - QRect(left, 0, excludedWindow->width(), height()));
    }
    painter.fillRect(rect(), DialogGradientBottom());
    FillGradientRect(painter, QRect(0, 0, std::min(width(), GradientWidth), height()), DialogGradientTop(),
                     DialogGradientBottom(), Qt::Horizontal);
}
