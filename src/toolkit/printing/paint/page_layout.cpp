#include "toolkit/printing/paint/page_layout.h"

#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/printing/paint/page_feed.h"
#include "toolkit/printing/paint/print_failure.h"

#include <QPagedPaintDevice>

namespace {

constexpr int PlainFontPoints = 8;
constexpr int PageNumberPoints = 10;

QString& LastFailure()
{
    static QString reason;
    return reason;
}

QFont PageNumberFont(const QPainter& painter)
{
    return MakeFont("Verdana", PageNumberPoints * painter.device()->logicalDpiY() / PointsPerInch);
}

int FootHeight(const QPainter& painter)
{
    return GetCharCellSize(painter, PageNumberFont(painter)).height * 3 / 2;
}

bool PrintPlainPages(QPainter& painter, PageFeed& feed, PageContent& content)
{
    const QPaintDevice& device = *painter.device();
    const int foot = content.NumbersPlainPages() ? FootHeight(painter) : 0;
    const OutputArea area{.rect = {0, 0, device.width(), device.height() - foot},
                          .font = MakePrintFont(painter, -PlainFontPoints),
                          .plainPage = true};
    const int pages = PaginateContent(painter, content, area, area);
    for (int page = 0; page < pages; ++page) {
        if (!feed.Begin(page + 1, pages) || !PrintContentPage(painter, content, area, page))
            return false;
        if (content.NumbersPlainPages())
            PrintPageNumber(painter, page + 1, pages, content.PageNumberSuffix(page));
    }
    return pages > 0;
}

} // namespace

void ReportPrintFailure(const QString& reason)
{
    WriteLogLine("Printing: " + reason);
    LastFailure() = reason;
}

QString TakePrintFailure()
{
    return std::exchange(LastFailure(), {});
}

bool PrintPages(QPagedPaintDevice& device, PageContent& content, const PageLayout* layout, const PrintScope& scope)
{
    QPainter painter;
    if (!painter.begin(&device)) {
        ReportPrintFailure("The document cannot be started.");
        return false;
    }
    const bool complete = Guarded("PrintPages", [&] {
        PageFeed feed(device, content, scope);
        return layout ? layout->Print(painter, feed, content, scope) : PrintPlainPages(painter, feed, content);
    });
    return painter.end() && complete;
}

QFont MakePrintFont(const QPainter& painter, int points)
{
    return MakeFont("Tahoma", points * painter.device()->logicalDpiY() / PointsPerInch);
}

void PrintPageNumber(QPainter& painter, int page, int total, const QString& suffix)
{
    const PainterState state(painter);
    painter.setClipping(false);
    painter.setFont(PageNumberFont(painter));
    painter.setPen(Qt::black);
    TextOutString(painter, painter.device()->width() / 2, painter.device()->height() - FootHeight(painter),
                  Format("%d / %d%s", page, total, suffix));
}

int PaginateContent(QPainter& painter, PageContent& content, const OutputArea& first, const OutputArea& following)
{
    const PainterState state(painter);
    first.Select(painter);
    const int pages = content.Paginate(painter, first, following);
    if (pages == 0)
        ReportPrintFailure("The place for the printout is too small: not one of its rows fits into it.");
    return pages;
}

bool PrintContentPage(QPainter& painter, PageContent& content, const OutputArea& area, int page)
{
    const PainterState state(painter);
    area.Select(painter);
    painter.setClipRect(area.rect);
    const bool printed = content.PrintPage(painter, area, page);
    if (!printed && !content.IsCancelled())
        ReportPrintFailure(Format("The data of page %d cannot be read.", page + 1));
    return printed;
}
