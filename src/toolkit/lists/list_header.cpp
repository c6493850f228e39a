#include "toolkit/lists/list_header.h"

#include "toolkit/lists/list_cell_painting.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/style/icons.h"

#include <QPainter>

namespace {

constexpr int IndicatorSize = 16;

QPixmap PaintIndicator(bool checked, qreal pixelRatio)
{
    QPixmap pixmap(QSize(IndicatorSize, IndicatorSize) * pixelRatio);
    pixmap.setDevicePixelRatio(pixelRatio);
    pixmap.fill(Qt::transparent);
    QPainter painter(&pixmap);
    const int margin = (IndicatorSize - CheckBoxSize) / 2;
    PaintCheckBox(painter, {margin, margin}, checked ? std::optional(ListCellInfo().checkColor) : std::nullopt);
    painter.end();
    return pixmap;
}

} // namespace

CXHeaderCtrl::CXHeaderCtrl(std::function<int(int)> checkOf, QWidget* parent)
    : QHeaderView(Qt::Horizontal, parent), m_checkOf(std::move(checkOf))
{
    setSectionsClickable(true);
    setHighlightSections(false);
    setMinimumSectionSize(0);
    setTextElideMode(Qt::ElideRight);
}

void CXHeaderCtrl::SetBitmap(int column, HeaderBitmap bitmap)
{
    m_bitmapColumn = column;
    m_bitmap = bitmap;
    viewport()->update();
}

void CXHeaderCtrl::initStyleOptionForIndex(QStyleOptionHeader* option, int logicalIndex) const
{
    QHeaderView::initStyleOptionForIndex(option, logicalIndex);
    if (const int check = m_checkOf(logicalIndex); check >= 0)
        option->icon = PaintedIcon(QString("header check %1 %2").arg(check != 0).arg(devicePixelRatio()),
                                   [&] { return PaintIndicator(check != 0, devicePixelRatio()); });
    if (logicalIndex == m_bitmapColumn && m_bitmap != HeaderBitmap::None) {
        option->sortIndicator =
            m_bitmap == HeaderBitmap::SortAscending ? QStyleOptionHeader::SortUp : QStyleOptionHeader::SortDown;
    }
}
