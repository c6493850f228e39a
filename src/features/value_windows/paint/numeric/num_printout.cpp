#include "features/value_windows/paint/numeric/num_printout.h"

#include "common/busy.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"

#include <QPagedPaintDevice>
#include <QPainter>

namespace {

/// Fonts are described in the pixels of such a screen.
constexpr double ScreenDotsPerInch = 96;
constexpr int PageNumberHeight = 13; ///< 10 points
constexpr int FootLines = 2;

std::int64_t PartsNeeded(std::int64_t count, std::int64_t partSize)
{
    return std::max<std::int64_t>((count + partSize - 1) / partSize, 1);
}

void PaintPageNumber(QPainter& painter, QSize sheet, const QString& number)
{
    const PainterState saved(painter);
    painter.setFont(MakeFont("Verdana", PageNumberHeight));
    painter.setPen(Qt::black);
    TextOutString(painter, sheet.width() / 2, sheet.height() - GetTextHeight(painter), number);
}

} // namespace

QString NumPageGrid::PageNumberText(std::int64_t page) const
{
    const QString number = Format("%lld / %lld", page + 1, PageCount());
    return columnPages == 1 ? number : Format("%s  (%lld.%lld)", number, page % rowPages + 1, page / rowPages + 1);
}

NumPrintout::NumPrintout(NumTable table, NumPrintJob job)
    : m_table(std::move(table)), m_job(std::move(job)), m_span(m_table.records.FindRecords(m_job.times))
{
    m_table.records.Update();
    ValidateChannelNumbers(m_table.Project(), m_job.positions);
}

QString NumPrintout::DocumentName(const CProject& project)
{
    return Format("ZELK Numeric %s %s", GetFileBaseName(project.files.path),
                  ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y2$M$D $H$I$S"));
}

NumPageGrid NumPrintout::MeasurePages(int rows, int columns, std::optional<int> mostRowPages) const
{
    NumPageGrid grid{.rows = std::max(rows, 1), .columns = std::max(columns, 1), .step = std::max(m_job.step, 1)};
    if (mostRowPages)
        grid.step = PartsNeeded(m_span.count, std::int64_t{grid.rows} * std::max(*mostRowPages, 1));
    grid.rowPages = PartsNeeded(m_span.count, grid.rows * grid.step);
    grid.columnPages = PartsNeeded(std::ssize(m_job.positions), grid.columns);
    return grid;
}

std::optional<NumPage> NumPrintout::ReadPage(const NumPageGrid& grid, std::int64_t page)
{
    const std::int64_t recordsPerPage = grid.rows * grid.step;
    const std::int64_t skipped = page % grid.rowPages * recordsPerPage;
    const RecordSpan span{m_span.first + skipped, std::min(recordsPerPage, m_span.count - skipped)};
    const auto rest = std::span(m_job.positions).subspan(page / grid.rowPages * grid.columns);
    const auto positions = rest.first(std::min<std::size_t>(rest.size(), grid.columns));
    auto rows = m_table.records.ReadRows(span, positions, grid.step);
    if (!rows)
        return std::nullopt;
    return NumPage{{positions.begin(), positions.end()},
                   std::move(*rows),
                   std::max(m_table.records.Times().first, m_job.times.first)};
}

bool NumPrintout::Print(QPagedPaintDevice& device)
{
    const WaitCursor wait;
    QPainter painter;
    if (!painter.begin(&device))
        return false;
    const double scale = device.logicalDpiY() / ScreenDotsPerInch;
    painter.scale(scale, scale);
    painter.setFont(MakeFont(m_table.look.font));
    const QSize sheet = QSize(device.width(), device.height()) / scale;
    const QRect area(0, 0, sheet.width(), sheet.height() - FootLines * GetTextHeight(painter));
    const NumCells cells = m_table.MeasureCells(painter.fontMetrics(), area.size());
    const NumPageGrid grid = MeasurePages(cells.rows - 1, cells.columns);
    for (std::int64_t number = 0; number < grid.PageCount(); ++number) {
        const std::optional<NumPage> page = ReadPage(grid, number);
        if (!page || (number > 0 && !device.newPage()))
            return false;
        m_table.Paint(painter, area, *page);
        PaintPageNumber(painter, sheet, grid.PageNumberText(number));
    }
    return painter.end();
}
