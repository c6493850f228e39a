#include "toolkit/printing/list_printer.h"

#include "common/painted_loop.h"
#include "platform/stop_signal.h"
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
constexpr int FewRows = 1000; ///< printed in no time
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
    : m_title(title), m_options(options), m_rows(list.GetSelectedOrAllRows())
{
    for (int column = 0; column < list.GetColumnCount(); ++column) {
        const auto given = options.columnWidths.find(column);
        m_columns.push_back({WithoutAlignMarks(list.GetColumnHeading(column)),
                             given != options.columnWidths.end() ? given->second : list.columnWidth(column)});
    }
    m_texts.reserve(m_rows.size() * m_columns.size());
    PaintedLoop loop;
    for (const int row : m_rows) {
        loop.Next();
        for (int column = 0; column < list.GetColumnCount(); ++column) {
            const ListCellInfo* cell = list.GetCellInfo(row, column);
            if (cell && cell->progress)
                m_bars.emplace(m_texts.size(), *cell->progress);
            m_texts.push_back(cell ? cell->text : QString());
        }
    }
    if (m_rows.size() > FewRows)
        m_progress.emplace("Printing...", static_cast<double>(m_rows.size()));
}

bool ListPrinter::GoesOn(qint64 rowsPrinted)
{
    if ((m_progress && !m_progress->Update(static_cast<double>(rowsPrinted))) || platform::IsStopRequested())
        Cancel();
    return !IsCancelled();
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
    for (const Column& column : m_columns)
        metrics.columnWidths.push_back(column.width * metrics.charWidth / ListPixelsPerCharacter);
    if (metrics.TableWidth() <= paperWidth || !m_options.lineBreakColumns.empty())
        return metrics;

    // All rows are measured, but not for every page.
    if (const std::pair place(metrics.charWidth, paperWidth); std::exchange(m_fittedTo, place) != place)
        m_fittedWidths = FitToPaper(painter, metrics, paperWidth);
    metrics.columnWidths = m_fittedWidths;
    return metrics;
}

std::vector<int> ListPrinter::FitToPaper(const QPainter& painter, const Metrics& metrics, int paperWidth)
{
    std::vector<PrintedColumn> columns;
    for (std::size_t column = 0; column < m_columns.size(); ++column)
        columns.push_back({metrics.columnWidths[column], GetTextWidth(painter, m_columns[column].heading)});
    for (qint64 index = 0; index < std::ssize(m_rows) && (index % FewRows != 0 || GoesOn(0)); ++index) {
        for (std::size_t column = 0; column < m_columns.size(); ++column) {
            PrintedColumn& printed = columns[column];
            const QString text = WithoutAlignMarks(m_texts[CellOf(index, column)]);
            printed.neededWidth = std::max(printed.neededWidth, GetTextWidth(painter, text));
            printed.mayBeCut = printed.mayBeCut || IsWording(text);
        }
    }
    for (PrintedColumn& printed : columns)
        printed.neededWidth += metrics.charWidth;
    FitColumns(columns, paperWidth, metrics.charWidth);
    std::vector<int> widths;
    std::ranges::transform(columns, std::back_inserter(widths), &PrintedColumn::width);
    return widths;
}

bool ListPrinter::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    if (m_rows.empty())
        return true;
    if (!GoesOn(m_paging.FirstRowOf(page)))
        return false;
    const Metrics metrics = Measure(painter, area.rect.width());
    if (m_options.lineBreakColumns.empty())
        CondenseTable(painter, area.rect, metrics.TableWidth());
    QRect band(area.rect.topLeft(), QSize(metrics.TableWidth(), metrics.lineHeight));
    painter.fillRect(band | QRect(band.topLeft(), GetTextExtentSize(painter, m_title)), ToQColor(BandColor));
    TextOutString(painter, band.left(), band.top(), m_title);

    band.translate(0, 2 * metrics.lineHeight);
    painter.fillRect(band, ToQColor(BandColor));
    int x = band.left();
    for (int column = 0; column < std::ssize(m_columns) && !m_options.lineBreakColumns.contains(column); ++column) {
        const int width = metrics.columnWidths[static_cast<std::size_t>(column)];
        painter.drawText(QRect(x, band.top(), width, band.height()), Qt::TextSingleLine, m_columns[column].heading);
        x += width;
    }

    band.translate(0, 2 * metrics.lineHeight);
    band.setHeight(metrics.rowHeight);
    const qint64 end = std::min<qint64>(m_paging.FirstRowOf(page + 1), std::ssize(m_rows));
    for (qint64 index = m_paging.FirstRowOf(page); index < end; ++index) {
        PrintRow(painter, metrics, index, band);
        band.translate(0, metrics.rowHeight);
    }
    return true;
}

void ListPrinter::PrintRow(QPainter& painter, const Metrics& metrics, qint64 index, const QRect& rect) const
{
    painter.fillRect(rect, ToQColor(m_rows[index] % 2 == 0 ? EvenRowColor : BandColor));
    QPoint pen = rect.topLeft();
    for (int column = 0; column < std::ssize(m_columns); ++column) {
        if (m_options.lineBreakColumns.contains(column)) {
            pen = {rect.left() + metrics.columnWidths.front() + ContinuationIndent * metrics.charWidth,
                   pen.y() + metrics.lineHeight};
        }
        const QRect cellRect(pen, QSize(metrics.columnWidths[static_cast<std::size_t>(column)], metrics.lineHeight));
        pen.rx() += cellRect.width();
        const std::size_t cell = CellOf(index, column);
        if (const auto bar = m_bars.find(cell); bar != m_bars.end()) {
            const QRect frame = cellRect.adjusted(metrics.charWidth / 2, 0, 0, -3);
            const int margin = metrics.lineHeight / 10;
            DrawFrameInside(painter, frame, ToQColor(ProgressFrameColor));
            PaintProgressBar(painter, frame.adjusted(1, margin, 0, -margin), bar->second);
        }
        const int alignment = m_texts[cell].contains(RightAlignMark) ? Qt::AlignRight : Qt::AlignLeft;
        painter.drawText(
            cellRect, alignment | Qt::TextSingleLine,
            painter.fontMetrics().elidedText(WithoutAlignMarks(m_texts[cell]), Qt::ElideRight, cellRect.width()));
    }
}
