#include "features/value_windows/paint/numeric/num_printout.h"

#include "common/format.h"
#include "common/time/clock.h"
#include "common/time/time_text.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"

#include <QPainter>

namespace {

/// Fonts are described in the pixels of such a screen.
constexpr double ScreenDotsPerInch = 96;

std::int64_t PartsNeeded(std::int64_t count, std::int64_t partSize)
{
    return std::max<std::int64_t>((count + partSize - 1) / partSize, 1);
}

} // namespace

QString NumPageGrid::PageNumberSuffix(std::int64_t page) const
{
    return columnPages == 1 ? QString() : Format("  (%lld.%lld)", page % rowPages + 1, page / rowPages + 1);
}

NumPrintout::NumPrintout(NumTable table, NumPrintJob job)
    : m_table(std::move(table)), m_channels(m_table.Project()), m_job(std::move(job))
{
    m_table.records.Update();
    m_span = m_table.records.FindRecords(m_job.times);
    ValidateChannelNumbers(m_table.Project(), m_job.positions);
}

QString NumPrintout::DocumentName(const CProject& project)
{
    return Format("ZELK Numeric %s %s", project.Name(),
                  ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y2$M$D $H$I$S"));
}

PrintScope NumPrintout::Scope(const QString& printId) const
{
    PrintScope scope{&m_table.Project(), printId, m_job.times, {}, m_table.records.Source().file};
    for (const int position : m_job.positions)
        scope.channels.push_back(position + 1);
    return scope;
}

NumPageGrid NumPrintout::MeasurePages(RowPaging rows, int columns) const
{
    NumPageGrid grid{.rows = {std::max(rows.firstRows, 1), std::max(rows.followingRows, 1)},
                     .columns = std::max(columns, 1),
                     .step = std::max(m_job.step, 1)};
    // Without records, one page has the layout only.
    grid.columnPages = HasRecords() ? PartsNeeded(std::ssize(m_job.positions), grid.columns) : 1;
    // The first rows of the further columns go on following pages.
    if (grid.columnPages > 1)
        grid.rows.firstRows = std::min(grid.rows.firstRows, grid.rows.followingRows);
    if (m_job.mostRowPages)
        grid.step = PartsNeeded(m_span.count, grid.rows.FirstRowOf(std::max(*m_job.mostRowPages, 1)));
    grid.rowPages = grid.rows.PageCount(PartsNeeded(m_span.count, grid.step));
    return grid;
}

std::optional<NumPage> NumPrintout::ReadPage(const NumPageGrid& grid, std::int64_t page)
{
    const int rowPage = static_cast<int>(page % grid.rowPages);
    const std::int64_t recordsPerPage = grid.rows.RowsOf(rowPage) * grid.step;
    const std::int64_t skipped = grid.rows.FirstRowOf(rowPage) * grid.step;
    const RecordSpan span{m_span.first + skipped, std::min(recordsPerPage, m_span.count - skipped)};
    const auto rest = std::span(m_job.positions).subspan(page / grid.rowPages * grid.columns);
    const auto positions = rest.first(std::min<std::size_t>(rest.size(), grid.columns));
    auto rows =
        m_table.records.ReadRows(span, positions, grid.step, [this] { return GoesOn() && !m_channels.WereReplaced(); });
    if (!rows)
        return std::nullopt;
    return NumPage{{positions.begin(), positions.end()},
                   std::move(*rows),
                   std::max(m_table.records.Times().first, m_job.times.first)};
}

/// Selects scale, font and colours, and gives the table's rectangle.
QRect NumPrintout::Prepare(QPainter& painter, const OutputArea& area)
{
    const QRect rect = ScaleToArea(painter, area, ScreenDotsPerInch);
    if (area.plainPage)
        painter.setFont(MakeFont(m_table.look.font));
    else
        m_table.look.textColor = area.textColor;
    m_table.shaded = !area.fill;
    return rect;
}

int NumPrintout::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    const auto measure = [&](const OutputArea& area) {
        const PainterState state(painter);
        const QSize size = Prepare(painter, area).size();
        return m_table.MeasureCells(painter.fontMetrics(), size);
    };
    const NumCells head = measure(first);
    const NumCells rest = measure(following);
    m_grid = MeasurePages({head.rows, rest.rows}, std::min(head.columns, rest.columns));
    return static_cast<int>(m_grid.PageCount());
}

bool NumPrintout::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    const std::optional<NumPage> rows = m_channels.WereReplaced() ? std::nullopt : ReadPage(m_grid, page);
    if (rows)
        m_table.Paint(painter, Prepare(painter, area), *rows);
    return rows.has_value();
}
