#include "toolkit/printing/list_printer.h"

#include "toolkit/lists/list_cell_painting.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/paint/widget_drawing.h"
#include "toolkit/printing/paint/column_fitting.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr int ListPixelsPerCharacter = 6;
constexpr int HeadLines = 5; ///< Kept free for title and headings.
constexpr int ContinuationIndent = 6;
constexpr Color EvenRowColor = 0xFCFCFC;
constexpr Color BandColor = 0xF8F8F8;

} // namespace

struct ListPrinter::Metrics {
    int lineHeight;
    int charWidth;
    int rowHeight;
    std::vector<int> columnWidths;

    int RowsIn(const QRect& frame) const { return (frame.height() - HeadLines * lineHeight) / rowHeight; }
    int TableWidth() const { return std::accumulate(columnWidths.begin(), columnWidths.end(), 0); }
};

ListPrinter::ListPrinter(const XListCtrl& list, const QString& title, const ListPrintOptions& options)
    : m_list(list), m_title(title), m_options(options), m_rows(list.GetSelectedOrAllRows())
{
}

int ListPrinter::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    const auto rowsIn = [&](const OutputArea& area) {
        area.Select(painter);
        return Measure(painter, area.rect.width()).RowsIn(area.rect);
    };
    m_paging = {rowsIn(first), rowsIn(following)};
    return m_paging.PageCount(std::ssize(m_rows));
}

ListPrinter::Metrics ListPrinter::Measure(const QPainter& painter, int paperWidth)
{
    const int cellHeight = GetCharCellSize(painter).height;
    const int lineHeight = cellHeight + cellHeight / 3;
    const int lines = static_cast<int>(m_options.lineBreakColumns.size()) + 1;
    Metrics metrics{lineHeight, GetTextWidth(painter, "X"), lineHeight * lines, {}};
    for (int column = 0; column < m_list.GetColumnCount(); ++column) {
        const auto given = m_options.columnWidths.find(column);
        const int width = given != m_options.columnWidths.end() ? given->second : m_list.columnWidth(column);
        metrics.columnWidths.push_back(width * metrics.charWidth / ListPixelsPerCharacter);
    }
    if (metrics.TableWidth() <= paperWidth || !m_options.lineBreakColumns.empty())
        return metrics;

    // All rows are measured, but not for every page.
    if (const std::pair place(metrics.charWidth, paperWidth); std::exchange(m_fittedTo, place) != place)
        m_fittedWidths = FitToPaper(painter, metrics, paperWidth);
    metrics.columnWidths = m_fittedWidths;
    return metrics;
}

std::vector<int> ListPrinter::FitToPaper(const QPainter& painter, const Metrics& metrics, int paperWidth) const
{
    std::vector<PrintedColumn> columns;
    for (int column = 0; column < m_list.GetColumnCount(); ++column) {
        PrintedColumn printed{metrics.columnWidths[column],
                              GetTextWidth(painter, WithoutAlignMarks(m_list.GetColumnHeading(column)))};
        for (const int row : m_rows) {
            const QString text = WithoutAlignMarks(m_list.GetCellText(row, column));
            printed.neededWidth = std::max(printed.neededWidth, GetTextWidth(painter, text));
            printed.mayBeCut = printed.mayBeCut || IsWording(text);
        }
        printed.neededWidth += metrics.charWidth;
        columns.push_back(printed);
    }
    FitColumns(columns, paperWidth, metrics.charWidth);
    std::vector<int> widths;
    std::ranges::transform(columns, std::back_inserter(widths), &PrintedColumn::width);
    return widths;
}

bool ListPrinter::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    if (m_rows.empty())
        return true;
    const Metrics metrics = Measure(painter, area.rect.width());
    QRect band(area.rect.topLeft(), QSize(metrics.TableWidth(), metrics.lineHeight));
    painter.fillRect(band | QRect(band.topLeft(), GetTextExtentSize(painter, m_title)), ToQColor(BandColor));
    TextOutString(painter, band.left(), band.top(), m_title);

    band.translate(0, 2 * metrics.lineHeight);
    painter.fillRect(band, ToQColor(BandColor));
    int x = band.left();
    for (int column = 0; column < m_list.GetColumnCount() && !m_options.lineBreakColumns.contains(column); ++column) {
        const int width = metrics.columnWidths[static_cast<std::size_t>(column)];
        painter.drawText(QRect(x, band.top(), width, band.height()), Qt::TextSingleLine,
                         WithoutAlignMarks(m_list.GetColumnHeading(column)));
        x += width;
    }

    band.translate(0, 2 * metrics.lineHeight);
    band.setHeight(metrics.rowHeight);
    const qint64 end = std::min<qint64>(m_paging.FirstRowOf(page + 1), std::ssize(m_rows));
    for (qint64 index = m_paging.FirstRowOf(page); index < end; ++index) {
        PrintRow(painter, metrics, m_rows[index], band);
        band.translate(0, metrics.rowHeight);
    }
    return true;
}

void ListPrinter::PrintRow(QPainter& painter, const Metrics& metrics, int row, const QRect& rect) const
{
    painter.fillRect(rect, ToQColor(row % 2 == 0 ? EvenRowColor : BandColor));
    QPoint pen = rect.topLeft();
    for (int column = 0; column < m_list.GetColumnCount(); ++column) {
        if (m_options.lineBreakColumns.contains(column)) {
            pen = {rect.left() + metrics.columnWidths.front() + ContinuationIndent * metrics.charWidth,
                   pen.y() + metrics.lineHeight};
        }
        const QRect cellRect(pen, QSize(metrics.columnWidths[static_cast<std::size_t>(column)], metrics.lineHeight));
        pen.rx() += cellRect.width();
        const ListCellInfo* cell = m_list.GetCellInfo(row, column);
        if (!cell)
            continue;
        if (cell->progress) {
            const QRect frame = cellRect.adjusted(metrics.charWidth / 2, 0, 0, -3);
            const int margin = metrics.lineHeight / 10;
            DrawFrameInside(painter, frame, ToQColor(ProgressFrameColor));
            PaintProgressBar(painter, frame.adjusted(1, margin, 0, -margin), *cell->progress);
        }
        const int alignment = cell->text.contains(RightAlignMark) ? Qt::AlignRight : Qt::AlignLeft;
        painter.drawText(
            cellRect, alignment | Qt::TextSingleLine,
            painter.fontMetrics().elidedText(WithoutAlignMarks(cell->text), Qt::ElideRight, cellRect.width()));
    }
}
