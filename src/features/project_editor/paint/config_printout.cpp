#include "features/project_editor/paint/config_printout.h"

#include "features/project_editor/paint/marker_drawing.h"
#include "features/project_editor/settings_commands.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"

#include <algorithm>

namespace {

/// The title, the headings and room for the closing line.
constexpr int NonRowLines = 3;
/// The height for which the marker symbols are drawn.
constexpr double MarkerHeight = 20;
constexpr int BeforePrintingRunValue = 13;

int TotalWidth(const PrintTable& table)
{
    int width = 0;
    for (const PrintColumn& column : table.columns)
        width += column.width;
    return width;
}

/// Narrows the widest columns until the last one is on the paper.
void FitColumns(PrintTable& table, int characters)
{
    while (TotalWidth(table) > std::max<int>(characters, table.columns.size()))
        --std::ranges::max_element(table.columns, {}, &PrintColumn::width)->width;
}

} // namespace

ConfigPrintout::ConfigPrintout(ConfigSession& session, const PrintSelection& selection)
    : m_session(session), m_selection(selection)
{
}

int ConfigPrintout::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    RunConfigScript(m_session, ScriptEvent::BeforePrinting, BeforePrintingRunValue);
    const CharCell firstCell = GetCharCellSize(painter, first.font);
    const CharCell cell = GetCharCellSize(painter, following.font);
    const int characters = std::min(first.rect.width() / firstCell.width, following.rect.width() / cell.width);
    const RowPaging lines{first.rect.height() / firstCell.height, following.rect.height() / cell.height};

    m_tables.clear();
    AddColumnGroups(MakeChannelTable(m_session, m_selection), characters);
    for (PrintTable& table : MakeExtraTables(m_session, m_selection))
        m_tables.push_back(std::move(table));

    m_pages.clear();
    m_basicLines = m_selection.printBasicPage ? BasicConfigurationLines(*m_session.editProject) : QStringList();
    AddPages(lines, std::nullopt, static_cast<int>(m_basicLines.size()));
    for (std::size_t index = 0; index < m_tables.size(); ++index) {
        FitColumns(m_tables[index], characters);
        AddPages(lines, index, static_cast<int>(m_tables[index].rows.size()));
    }
    return static_cast<int>(m_pages.size());
}

/// Each group begins with the "#" column.
void ConfigPrintout::AddColumnGroups(const PrintTable& table, int characters)
{
    const PrintTable empty{table.title, {table.columns.front()}, table.rows};
    m_tables.push_back(empty);
    for (const PrintColumn& column : std::span(table.columns).subspan(1)) {
        if (m_tables.back().columns.size() > 1 && TotalWidth(m_tables.back()) + column.width > characters)
            m_tables.push_back(empty);
        m_tables.back().columns.push_back(column);
    }
}

void ConfigPrintout::AddPages(const RowPaging& lines, std::optional<std::size_t> table, int rows)
{
    for (int first = 0; first < rows; first += m_pages.back().rowCount) {
        const int linesPerPage = lines.RowsOf(static_cast<int>(m_pages.size()));
        const int rowsPerPage = std::max(table ? linesPerPage - NonRowLines : linesPerPage, 1);
        m_pages.push_back({table, first, std::min(rowsPerPage, rows - first)});
    }
}

bool ConfigPrintout::PrintPage(QPainter& painter, const OutputArea& area, int index)
{
    if (index > 0)
        RunConfigScript(m_session, ScriptEvent::BeforePrinting, BeforePrintingRunValue);
    m_cell = GetCharCellSize(painter);
    const Page& page = m_pages[index];
    if (page.table) {
        PrintRows(painter, area.rect, page);
        return true;
    }
    for (int line = 0; line < page.rowCount; ++line)
        TextOutString(painter, area.rect.x(), area.rect.y() + line * m_cell.height, m_basicLines[page.firstRow + line]);
    return true;
}

void ConfigPrintout::PrintRows(QPainter& painter, const QRect& area, const Page& page) const
{
    const PrintTable& table = m_tables[*page.table];
    const int gap = m_cell.width / 3;
    const int top = area.y() + 2 * m_cell.height;
    const int bottom = top + page.rowCount * m_cell.height;
    TextOutString(painter, area.x(), area.y(), table.title + u':');

    int x = area.x();
    painter.drawLine(x, top, x, bottom);
    for (const PrintColumn& column : table.columns) {
        const int width = column.width * m_cell.width;
        const int indent = x == area.x() ? gap : 0;
        QRect rect(x + indent, top - m_cell.height, width - gap - indent, m_cell.height);
        PrintCellContent(painter, rect, {column.heading}, Qt::AlignLeft);
        for (const PrintRow& row : std::span(table.rows).subspan(page.firstRow, page.rowCount)) {
            rect.translate(0, m_cell.height);
            if (const Channel* channel = m_session.Channels().Find(row.channelNumber))
                PrintCellContent(painter, rect, column.cell(*channel, row), column.alignment);
        }
        x += width;
        painter.drawLine(x - gap, top, x - gap, bottom);
    }
    for (int y = top; y <= bottom; y += m_cell.height)
        painter.drawLine(area.x(), y, x - gap, y);
}

void ConfigPrintout::PrintCellContent(QPainter& painter, const QRect& rect, const PrintCell& cell,
                                      Qt::Alignment alignment) const
{
    if (cell.color) {
        const int inset = std::max(m_cell.height / 10, 1);
        painter.fillRect(rect.x() + m_cell.width / 3, rect.y() + inset, 2 * m_cell.width, rect.height() - 2 * inset,
                         ToQColor(*cell.color));
    } else if (cell.marker) {
        DrawMarker(painter, rect.topLeft(), *cell.marker, m_cell.height / MarkerHeight);
    } else {
        const QString fitted = painter.fontMetrics().elidedText(cell.text, Qt::ElideRight, rect.width());
        TextOutClipped(painter, ToRect(rect), fitted, alignment);
    }
}
