#include "features/printing/paint/designer/page_geometry.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "engine/texts.h"
#include "features/printing/paint/item_drawing.h"
#include "features/printing/texts.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"

#include <QFontMetrics>
#include <QGuiApplication>
#include <QScreen>

#include <algorithm>

namespace {

constexpr QSize PortraitArea{600, 849};
constexpr int MarginParts = 20;
constexpr int LeastLeftMargin = 5;
constexpr int SheetShadow = 8;
constexpr Color ShadowColor = 0xC0C0C0;
constexpr std::array<Color, 3> SampleColors{0x800000, 0x000080, 0x008000};

/// One direction of the page.
struct PageAxis {
    int origin;
    int pixels;
    int millimetres;
    int grid;

    int ToPixel(double value, double rounding = 0) const
    {
        return origin + TruncateToInt(value / millimetres * pixels + rounding);
    }
    float ToMillimetres(int pixel) const { return static_cast<float>(pixel - origin) / pixels * millimetres; }
    double ToGrid(int pixel) const
    {
        const float value = ToMillimetres(pixel);
        return grid == 0 ? value : TruncateToInt(grid / 2.0 + value) / grid * grid;
    }
    int SnapPixel(int pixel) const
    {
        return grid == 0 ? pixel : ToPixel((TruncateToInt(ToMillimetres(pixel)) + grid / 2) / grid * grid);
    }
};

PageAxis Across(const PageGeometry& page)
{
    return {page.pageRect.left, page.pageRect.Width(), page.layout.pageWidth, page.layout.gridX};
}

PageAxis Down(const PageGeometry& page)
{
    return {page.pageRect.top, page.pageRect.Height(), page.layout.pageHeight, page.layout.gridY};
}

/// The paper's proportions within the area, with the long side as large as it can be.
QSize FitSheet(const Layout& layout, QSize area)
{
    const bool landscape = layout.orientation == PageOrientation::Landscape;
    const QSize paper(layout.pageWidth, layout.pageHeight);
    const QSize room = landscape ? QSize(area.width() - area.width() / MarginParts, area.height())
                                 : QSize(area.width(), area.height() - area.height() / MarginParts);
    return paper.scaled(room, Qt::KeepAspectRatio).expandedTo({1, 1});
}

void DrawLegendSample(QPainter& painter, const PageGeometry& geometry, const LayoutItem& item, const Rect& rect)
{
    constexpr int SampleIndent = 5;
    painter.setPen(Qt::black);
    DrawRectOutline(painter, rect.left, rect.top, rect.right, rect.bottom);
    const CharCell cell = GetCharCellSize(painter);
    for (int row = 0; row < geometry.LegendRows(item); ++row) {
        const int top = rect.top + row * (cell.height + 1);
        const int middle = top + cell.height / 2;
        painter.setPen(ToQColor(SampleColors[row % SampleColors.size()]));
        painter.drawLine(rect.left + SampleIndent, middle, rect.left + 3 * cell.width, middle);
        painter.setPen(ToQColor(item.color));
        TextOutString(painter, rect.left + 4 * cell.width, top, Format("# %2d", row + 1));
    }
}

void DrawItem(QPainter& painter, const PageGeometry& geometry, const LayoutItem& item)
{
    const PainterState state(painter);
    const Rect rect = geometry.ItemToScreen(item);
    const double scale = static_cast<double>(geometry.pageRect.Width()) / geometry.layout.pageWidth;
    DrawLayoutShape(painter, item, rect, {{2, 2}, {3, 3}, 5, {4, 4}, scale, true});
    if (item.IsFrame() && geometry.layout.frameMode == FrameMode::MultiFrame) {
        painter.setPen(Qt::black);
        TextOutString(painter, rect.left, rect.top, FrameTypeNames().value(static_cast<int>(item.frameType)));
    }
    painter.setFont(geometry.CreateDesignerItemFont(item));
    painter.setPen(ToQColor(item.color));
    if (item.IsText())
        TextOutString(painter, rect.left, rect.top, DesignerText(item));
    else if (item.type == LayoutItemType::Legend)
        DrawLegendSample(painter, geometry, item, rect);
}

} // namespace

QSize PageGeometry::PageArea(const Layout& layout, double zoom)
{
    const QSize base = layout.orientation == PageOrientation::Landscape ? PortraitArea.transposed() : PortraitArea;
    return {TruncateToInt(base.width() * zoom), TruncateToInt(base.height() * zoom)};
}

PageGeometry::PageGeometry(const Layout& shownLayout, double zoom, int clientWidth) : layout(shownLayout)
{
    const QSize area = PageArea(layout, zoom);
    const QSize sheet = FitSheet(layout, area);
    const QPoint corner(std::max((clientWidth - sheet.width()) / 2, LeastLeftMargin),
                        (area.height() - sheet.height()) / 2);
    pageRect = ToRect(QRect(corner, sheet));
}

Rect PageGeometry::ItemToScreen(const LayoutItem& item) const
{
    constexpr double LeftRounding = 0.1;
    const PageAxis x = Across(*this);
    const PageAxis y = Down(*this);
    return {x.ToPixel(item.left, LeftRounding), y.ToPixel(item.top, LeftRounding), x.ToPixel(item.right),
            y.ToPixel(item.bottom)};
}

void PageGeometry::ScreenToItem(const Rect& rect, LayoutItem& item) const
{
    item.left = Across(*this).ToGrid(rect.left);
    item.right = Across(*this).ToGrid(rect.right);
    item.top = Down(*this).ToGrid(rect.top);
    item.bottom = Down(*this).ToGrid(rect.bottom);
}

Rect PageGeometry::SnapToGrid(const Rect& rect) const
{
    // A corner that is on a grid line lies a fraction of a pixel before it.
    const auto shift = [](const PageAxis& axis, int pixel) {
        return axis.SnapPixel(pixel + 1) == pixel ? 0 : axis.SnapPixel(pixel) - pixel;
    };
    return rect.Translated(shift(Across(*this), rect.left), shift(Down(*this), rect.top));
}

Rect PageGeometry::KeepOnPage(const Rect& rect) const
{
    return rect.Translated(std::min(std::max(pageRect.left - rect.left, 0), pageRect.right - rect.right),
                           std::min(std::max(pageRect.top - rect.top, 0), pageRect.bottom - rect.bottom));
}

QPoint PageGeometry::ClampToPage(QPoint point) const
{
    return {std::clamp(point.x(), pageRect.left, pageRect.right), std::clamp(point.y(), pageRect.top, pageRect.bottom)};
}

QFont PageGeometry::CreateDesignerItemFont(const LayoutItem& item) const
{
    const double share = static_cast<double>(pageRect.Height()) / std::max(GetScreenResolution().height(), 1);
    const double sideways = layout.orientation == PageOrientation::Landscape
                                ? static_cast<double>(layout.pageWidth) / layout.pageHeight
                                : 1;
    const double pixelsPerPoint = QGuiApplication::primaryScreen()->logicalDotsPerInchY() / PointsPerInch;
    LogicalFont font = item.font;
    font.height = item.fontSize != 0
                      ? -std::max(TruncateToInt(std::abs(item.fontSize * pixelsPerPoint * share * sideways) / 10), 1)
                      : TruncateToInt(font.height * share);
    return MakeFont(font);
}

Rect PageGeometry::ShownRect(const LayoutItem& item) const
{
    Rect rect = ItemToScreen(item);
    if (item.IsText()) {
        const QFontMetrics metrics(CreateDesignerItemFont(item));
        rect.right = std::min(rect.left + metrics.horizontalAdvance(DesignerText(item)), pageRect.right);
        rect.bottom = std::min(rect.top + metrics.height(), pageRect.bottom);
    }
    return rect;
}

int PageGeometry::LegendRows(const LayoutItem& item) const
{
    const int rowHeight = QFontMetrics(CreateDesignerItemFont(item)).height() + 1;
    return std::clamp(ItemToScreen(item).Height() / rowHeight, 1, LayoutItem::MaxLegendRows);
}

QString DesignerText(const LayoutItem& item)
{
    return item.type == LayoutItemType::InputField ? u'?' + item.text : item.text;
}

void DrawDesignerPage(QPainter& painter, const PageGeometry& geometry, int page)
{
    const PainterState state(painter);
    const Rect& sheet = geometry.pageRect;
    FillRectColor(painter, sheet.Translated(SheetShadow, SheetShadow), ShadowColor);
    painter.fillRect(ToQRect(sheet), Qt::white);
    painter.setPen(Qt::black);
    DrawRectOutline(painter, sheet.left, sheet.top, sheet.right, sheet.bottom);
    painter.setClipRect(ToQRect(sheet), Qt::IntersectClip);
    for (const LayoutItem& item : geometry.layout.items) {
        if (item.page == page)
            DrawItem(painter, geometry, item);
    }
}

QStringList FrameTypeNames()
{
    QStringList names{"Master"};
    for (const Text& name : {text::GridAlarms, text::StatisticFrame, text::GridPlainText, text::EventsFrame,
                             text::GraphicFrame, text::AuditTrailFrame})
        names.append(LoadResourceText(name));
    return names;
}
