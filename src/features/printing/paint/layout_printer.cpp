#include "features/printing/paint/layout_printer.h"

#include "common/log/guarded.h"
#include "common/numbers/numeric.h"
#include "engine/project/file/file_names.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/auto_file_state.h"
#include "engine/project/tokens/text_tokens.h"
#include "features/printing/paint/item_drawing.h"
#include "features/printing/paint/legend_printer.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"

#include <QPagedPaintDevice>

#include <algorithm>

namespace {

constexpr float MillimetresPerInch = 25.4f;
constexpr float ScreenDotsPerInch = 96;
constexpr double MostEnlargement = 1.1;
constexpr int LongestPrintedText = 300;
constexpr int FrameFontPoints = 8;
// Millimetres.
constexpr double FrameMargin = 0.5;
constexpr double RoundedMargin = 1.4;
constexpr double CornerRadius = 3;
constexpr double ShadowOffset = 1;

QPoint ToPixels(const QPainter& painter, double x, double y)
{
    return {TruncateToInt(x * (painter.device()->logicalDpiX() / MillimetresPerInch)),
            TruncateToInt(y * (painter.device()->logicalDpiY() / MillimetresPerInch))};
}

ItemLook PaperLook(const QPainter& painter)
{
    const auto pixels = [&](double length) { return ToPixels(painter, length, length); };
    return {pixels(FrameMargin), pixels(RoundedMargin), pixels(CornerRadius).x(), pixels(ShadowOffset),
            painter.device()->logicalDpiY() / MillimetresPerInch};
}

Rect MapItem(const Layout& layout, const LayoutItem& item, QSize area)
{
    const auto x = [&](double value) { return TruncateToInt(value / layout.pageWidth * area.width()); };
    const auto y = [&](double value) { return TruncateToInt(value / layout.pageHeight * area.height()); };
    return {x(item.left), y(item.top), x(item.right), y(item.bottom)};
}

/// While it does, the project's record name is that of the file being printed.
void ReplaceTokens(QString& text, const PrintScope& scope)
{
    const bool namesFile = scope.project && !scope.dataFile.isEmpty() && scope.project->settings.autoFile.IsOn();
    const QString recordName = namesFile ? scope.project->autoFiles.recordName.Get() : QString();
    if (namesFile)
        scope.project->autoFiles.recordName = GetFileTitleAfterTilde(scope.dataFile, false);
    EvaluateTextTokens(text, scope.project, scope.printId);
    if (namesFile)
        scope.project->autoFiles.recordName = recordName;
}

/// The printable part of the paper that the layout was made for.
QPoint OwnPrintArea(const Layout& layout, const QPainter& painter)
{
    const QPaintDevice& device = *painter.device();
    const auto* paged = dynamic_cast<const QPagedPaintDevice*>(&device);
    const QPoint border = paged ? paged->pageLayout().paintRectPixels(device.logicalDpiX()).topLeft() : QPoint();
    return ToPixels(painter, layout.pageWidth, layout.pageHeight) - 2 * border;
}

/// On much smaller paper the texts are shrunk with their places, or they would run into one another.
LayoutItem WithFittingFont(LayoutItem item, const Layout& layout, const QPainter& painter)
{
    const double scale = 1.0 * painter.device()->width() / std::max(OwnPrintArea(layout, painter).x(), 1);
    if (scale * MostEnlargement < 1) {
        item.font.height = TruncateToInt(item.font.height * scale);
        item.fontSize = TruncateToInt(item.fontSize * scale);
    }
    return item;
}

void PrintText(QPainter& painter, const LayoutItem& item, const Rect& rect, QString text, const PrintScope& scope)
{
    ReplaceTokens(text, scope);
    painter.setFont(CreateLayoutItemFont(painter, item));
    painter.setPen(ToQColor(item.color));
    TextOutString(painter, rect.left, rect.top, text.left(LongestPrintedText));
}

} // namespace

QSize GetLayoutPrintArea(const Layout& layout, const QPainter& painter)
{
    const QPaintDevice& device = *painter.device();
    const QPoint own = OwnPrintArea(layout, painter);
    // A layout for smaller paper keeps its size, and one for larger paper is shrunk.
    const bool isSmaller = device.width() > own.x() * MostEnlargement;
    return isSmaller ? QSize(own.x(), own.y()) : QSize(device.width(), device.height());
}

int PrintLayout(QPainter& painter, const Layout& layout, int page, const PrintScope& scope,
                const QStringList& inputTexts)
{
    const PainterState state(painter);
    const QSize area = GetLayoutPrintArea(layout, painter);
    const ItemLook look = PaperLook(painter);
    painter.setClipRect(QRect(QPoint(), area));
    Guarded("PrintLayout", [&] {
        LegendPrinter legends(scope);
        int inputField = 0;
        for (const LayoutItem& item : layout.items) {
            const QString text = item.type == LayoutItemType::InputField ? inputTexts.value(inputField++) : item.text;
            if (!layout.IsOnPage(item, page))
                continue;
            const Rect rect = MapItem(layout, item, area);
            if (item.IsText())
                PrintText(painter, WithFittingFont(item, layout, painter), rect, text, scope);
            else if (item.type == LayoutItemType::Legend)
                legends.Print(painter, WithFittingFont(item, layout, painter), rect);
            else
                DrawLayoutShape(painter, item, rect, look);
            if (item.IsFrame())
                legends.FollowFrame(item);
        }
    });
    return layout.CountFrames(page);
}

QRect GetLayoutFrameRect(const QPainter& painter, const Layout& layout, const LayoutItem& frame)
{
    return ToQRect(MapItem(layout, frame, GetLayoutPrintArea(layout, painter)));
}

QFont CreateLayoutItemFont(const QPainter& painter, const LayoutItem& item)
{
    const float scale = static_cast<float>(painter.device()->logicalDpiY()) / ScreenDotsPerInch;
    LogicalFont font = item.font;
    font.height = TruncateToInt(item.fontSize != 0 ? -(item.fontSize * scale) / 10.0 : font.height * scale);
    return MakeFont(font);
}

QFont CreateLayoutFrameFont(const QPainter& painter, const LayoutItem& frame)
{
    return frame.font.height != 0 ? CreateLayoutItemFont(painter, frame) : MakePrintFont(painter, FrameFontPoints);
}

OutputArea GetOutputArea(const QPainter& painter, const Layout& layout, const LayoutItem& frame)
{
    return {.rect = GetLayoutFrameRect(painter, layout, frame),
            .font = CreateLayoutFrameFont(painter, WithFittingFont(frame, layout, painter)),
            .textColor = frame.font.height != 0 ? frame.color : 0,
            .fill = frame.flags.Has(LayoutItemFlag::Fill) ? std::optional(frame.fillColor) : std::nullopt};
}

void PrintLayoutPageNumber(QPainter& painter, const Layout& layout, int page, int total, const QString& suffix)
{
    if (layout.pageNumbers)
        PrintPageNumber(painter, page, total, suffix);
}
