#include "toolkit/printing/paint/page_content.h"

#include "common/numbers/numeric.h"
#include "toolkit/paint/qt_geometry.h"

#include <QPainter>

#include <algorithm>

namespace {

constexpr int ThinLinesPerInch = 200;

} // namespace

void OutputArea::Select(QPainter& painter) const
{
    painter.setFont(font);
    painter.setPen(ThinPen(painter, textColor));
}

int RowPaging::PageCount(qint64 rows) const
{
    const qint64 rest = rows - std::max(firstRows, 0);
    if ((rows > 0 && firstRows <= 0) || (rest > 0 && followingRows <= 0))
        return 0;
    return 1 + (rest > 0 ? static_cast<int>((rest + followingRows - 1) / followingRows) : 0);
}

QPen ThinPen(const QPainter& painter, Color color)
{
    return {ToQColor(color), static_cast<double>(std::max(painter.device()->logicalDpiY() / ThinLinesPerInch, 1))};
}

QRect ScaleToArea(QPainter& painter, const OutputArea& area, double dotsPerInch)
{
    const double scale = painter.device()->logicalDpiY() / dotsPerInch;
    painter.translate(area.rect.topLeft());
    painter.scale(scale, scale);
    painter.setPen(ToQColor(area.textColor));
    if (!area.plainPage) {
        QFont font = area.font;
        font.setPixelSize(std::max(qRound(font.pixelSize() / scale), 1));
        painter.setFont(font);
    }
    return {0, 0, TruncateToInt(area.rect.width() / scale), TruncateToInt(area.rect.height() / scale)};
}
