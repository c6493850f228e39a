#include "toolkit/printing/list_printer.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "toolkit/frames/frame_host.h"
#include "toolkit/lists/list_cell_painting.h"
#include "toolkit/lists/x_list_ctrl.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/paint/widget_drawing.h"

#include <QPagedPaintDevice>

#include <numeric>

namespace {

constexpr auto Operation = "XListView::Print";
constexpr int DefaultFontPoints = 8;
constexpr int ListPixelsPerCharacter = 6;
constexpr int HeadLines = 5; ///< Kept free for title and headings.
constexpr int ContinuationIndent = 6;
constexpr Color EvenRowColor = 0xFCFCFC;
constexpr Color BandColor = 0xF8F8F8;

int FirstDataPage(const ListPrintLayout& layout)
{
    for (int page = 1; page <= layout.PageCount(); ++page) {
        if (layout.CountFrames(page) > 0)
            return page;
    }
    return 0;
}

int CountTrailingEmptyPages(const ListPrintLayout& layout)
{
    int count = 0;
    while (count < layout.PageCount() && layout.CountFrames(layout.PageCount() - count) == 0)
        ++count;
    return count;
}

/// Whether the rows that the first data page does not take go to the layout page after it.
bool HasFollowingDataPage(const ListPrintLayout& layout)
{
    const int page = FirstDataPage(layout) + 1;
    return !layout.IsMultiFrame() && page <= layout.PageCount() && layout.CountFrames(page) > 0;
}

QRect PrintablePage(const QPainter& painter)
{
    return {0, 0, painter.device()->width(), painter.device()->height()};
}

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
    : m_list(list), m_title(title), m_options(options), m_layout(options.printLayout.get()),
      m_rows(list.GetSelectedOrAllRows())
{
}

bool ListPrinter::Print(QPagedPaintDevice& device)
{
    QPainter painter;
    if (!painter.begin(&device))
        Fail();
    while (!m_printDone) {
        PrintPage(painter);
        if (!m_printDone && !device.newPage())
            Fail();
    }
    if (painter.isActive() && !painter.end())
        Fail();
    return !m_failed;
}

void ListPrinter::PrintPage(QPainter& painter)
{
    const PainterState state(painter);
    if (!Guarded(Operation, [&] { PrintPageContent(painter); }))
        m_printDone = m_failed = true;
}

void ListPrinter::Fail()
{
    WriteLogLine(Operation);
    m_printDone = m_failed = true;
}

void ListPrinter::PrintPageContent(QPainter& painter)
{
    if (IsMultiFrame() && m_pageNumber == 1)
        m_layout->PrepareMultiFramePrint(painter);
    const Metrics metrics = SelectFont(painter);
    if (m_pageNumber == 1 && RowsRemain() && !CountPages(painter, metrics))
        Fail();

    bool takesRows = !m_failed && RowsRemain() && m_layoutPage == DataPage();
    if (m_layout) {
        const PainterState state(painter);
        const int frames = m_layout->PrintLayout(painter, Connected<FrameHost>().PrintIdText(), m_layoutPage);
        if (frames == 0 && takesRows && m_rowsPerPage.contains(m_layoutPage))
            Fail(); // This page would be repeated for ever.
        takesRows = takesRows && frames > 0;
    }
    if (takesRows)
        PrintTable(painter, metrics);

    m_pageTotal = m_pageCount;
    const bool complete =
        IsMultiFrame() &&
        m_layout->PrintMultiFramePage(painter, {m_layoutPage, m_printPass, DataPage(), m_pageCount}, m_pageTotal);
    PrintPageNumber(painter);
    ++m_printPass;
    ++m_pageNumber;
    AdvanceLayoutPage(complete);
}

/// The layout page whose output frame takes rows now.
int ListPrinter::DataPage() const
{
    return IsMultiFrame() ? m_layout->GetFirstFramePage() : m_layoutPage;
}

ListPrinter::Metrics ListPrinter::SelectFont(QPainter& painter) const
{
    const int height = DefaultFontPoints * painter.device()->logicalDpiY() / PointsPerInch;
    ListPrintLayout::FrameFont font{MakeFont("Tahoma", -height)};
    // Pages before the first data page count their rows in that page's font.
    if (m_layout)
        font = m_layout->CreateLayoutFrameFont(std::max(DataPage(), FirstDataPage(*m_layout)), font);
    painter.setFont(font.font);
    painter.setPen(ToQColor(font.textColor));

    const int cellHeight = GetCharCellSize(painter).height;
    const int lineHeight = cellHeight + cellHeight / 3;
    const int lines = static_cast<int>(m_options.lineBreakColumns.size()) + 1;
    Metrics metrics{lineHeight, GetTextWidth(painter, "X"), lineHeight * lines, {}};
    for (int column = 0; column < m_list.GetColumnCount(); ++column) {
        const auto given = m_options.columnWidths.find(column);
        const int width = given != m_options.columnWidths.end() ? given->second : m_list.columnWidth(column);
        metrics.columnWidths.push_back(width * metrics.charWidth / ListPixelsPerCharacter);
    }
    return metrics;
}

QRect ListPrinter::FrameRect(const QPainter& painter, int page) const
{
    return m_layout ? m_layout->GetLayoutFrameRect(painter, page) : PrintablePage(painter);
}

/// False when the rows cannot all be printed: there is no output frame, or one is too low for a row.
bool ListPrinter::CountPages(const QPainter& painter, const Metrics& metrics)
{
    const bool pagedLayout = m_layout && !IsMultiFrame();
    const int firstPage = pagedLayout ? FirstDataPage(*m_layout) : DataPage();
    if (firstPage == 0)
        return false;
    const int firstRows = m_rowsPerPage[firstPage] = metrics.RowsIn(FrameRect(painter, firstPage));
    int followingRows = firstRows;
    if (pagedLayout && HasFollowingDataPage(*m_layout))
        followingRows = m_rowsPerPage[firstPage + 1] = metrics.RowsIn(FrameRect(painter, firstPage + 1));

    const int rest = static_cast<int>(m_rows.size()) - firstRows;
    if (firstRows <= 0 || (rest > 0 && followingRows <= 0))
        return false;
    m_pageCount = 1 + (rest > 0 ? (rest + followingRows - 1) / followingRows : 0);
    if (pagedLayout)
        m_pageCount += firstPage - 1 + CountTrailingEmptyPages(*m_layout);
    return true;
}

void ListPrinter::PrintTable(QPainter& painter, const Metrics& metrics)
{
    const PainterState state(painter);
    const QRect frame = FrameRect(painter, m_layoutPage);
    painter.setClipRect(frame);

    QRect band(frame.topLeft(), QSize(metrics.TableWidth(), metrics.lineHeight));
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
    for (int count = m_rowsPerPage[m_layoutPage]; count > 0 && RowsRemain(); --count) {
        PrintRow(painter, metrics, m_rows[m_nextPrintRow++], band);
        band.translate(0, metrics.rowHeight);
    }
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
        painter.drawText(cellRect, alignment | Qt::TextSingleLine, WithoutAlignMarks(cell->text));
    }
}

void ListPrinter::PrintPageNumber(QPainter& painter) const
{
    if (m_layout) {
        m_layout->PrintLayoutPageNumber(painter, m_pageNumber, m_pageTotal);
        return;
    }
    const QRect page = PrintablePage(painter);
    TextOutCentered(painter, page.center().x(), page.height() - GetTextHeight(painter) * 3 / 2,
                    Format("%d / %d", m_pageNumber, m_pageTotal));
}

void ListPrinter::AdvanceLayoutPage(bool multiFramePageComplete)
{
    if (!m_layout) {
        m_printDone = m_printDone || !RowsRemain();
        return;
    }
    // The last page that takes rows is repeated until all are printed.
    if (RowsRemain() && !m_rowsPerPage.empty() && m_layoutPage == m_rowsPerPage.rbegin()->first)
        return;
    if (IsMultiFrame() && !multiFramePageComplete)
        return;
    ++m_layoutPage;
    if (IsMultiFrame())
        m_printPass = 1;
    m_printDone = m_printDone || m_layoutPage > m_layout->PageCount();
}
