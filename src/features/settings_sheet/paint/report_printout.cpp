#include "features/settings_sheet/paint/report_printout.h"

#include "features/project_editor/paint/config_printout.h"

#include <QPagedPaintDevice>
#include <QPainter>

namespace {

struct TextPage {
    QPoint origin;
    QStringList lines;
};

int LinePitch(const QPainter& painter)
{
    const int cellHeight = painter.fontMetrics().height();
    const int height = cellHeight - cellHeight / 10;
    return std::max(height + height / 3, 1);
}

/// Empty when a frame is too low for a line.
std::vector<TextPage> Paginate(const QPainter& painter, const QStringList& lines, const ConfigPageLayout& layout)
{
    std::vector<TextPage> pages;
    for (qsizetype next = 0; next < lines.size();) {
        const QRect frame = layout.GetLayoutFrameRect(painter, pages.empty());
        const int capacity = frame.height() / LinePitch(painter);
        if (capacity < 1)
            return {};
        pages.push_back({frame.topLeft(), lines.mid(next, capacity)});
        next += capacity;
    }
    return pages;
}

void PrintLines(QPainter& painter, const TextPage& page)
{
    QPoint baseline = page.origin + QPoint(0, painter.fontMetrics().ascent());
    for (const QString& line : page.lines) {
        painter.drawText(baseline, line);
        baseline.ry() += LinePitch(painter);
    }
}

} // namespace

bool PrintReport(QPagedPaintDevice& device, const QStringList& lines, ConfigPageLayout& layout)
{
    QPainter painter;
    if (!painter.begin(&device))
        return false;
    layout.SelectFrameFont(painter);
    const std::vector<TextPage> pages = Paginate(painter, lines, layout);
    if (pages.empty())
        return false;

    const int leading = layout.CountLeadingEmptyPages();
    const int total = leading + static_cast<int>(pages.size()) + layout.CountTrailingEmptyPages();
    for (int page = 1; page <= total; ++page) {
        if (page > 1 && !device.newPage())
            return false;
        layout.PrintLayout(painter, page, total);
        if (const int index = page - 1 - leading; index >= 0 && index < std::ssize(pages)) {
            layout.SelectFrameFont(painter);
            PrintLines(painter, pages[index]);
        }
    }
    return painter.end();
}
