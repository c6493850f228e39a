#include "toolkit/printing/paint/grid_sheet.h"

#include "common/log/log.h"
#include "common/numbers/number_scanner.h"
#include "common/numbers/numeric.h"
#include "common/time/locale_settings.h"
#include "toolkit/paint/layout_text.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/text_drawing.h"
#include "toolkit/printing/paint/column_fitting.h"

#include <algorithm>
#include <functional>
#include <numeric>

namespace {

constexpr int TitleRows = 2;
constexpr int WidestColumn = 10000;
constexpr Color BarBackground = 0xF8F8F8;
constexpr int BarLightening = 164;
constexpr float WholeBar = 100;
constexpr int CellsPerPause = 64;

int NarrowedWidth(int characters)
{
    constexpr int VeryWide = 100;
    constexpr int Wide = 70;
    const int percent = characters > VeryWide ? 75 : characters > Wide ? 85 : 100;
    return std::clamp(characters, 0, WidestColumn) * percent / 100;
}

bool HoldsWording(const GridColumnInfo& column)
{
    return column.decimalPosition == 0 && std::ranges::any_of(column.cells, IsWording);
}

/// Of its own width; the rest holds no text. `measure` gives the characters that a text takes.
int NeededWidthOf(const GridColumnInfo& column, const std::function<qsizetype(const QString&)>& measure)
{
    if (column.decimalPosition != 0)
        return column.width;
    qsizetype widest = measure(column.header);
    for (const GridItemInfo& cell : column.cells) {
        if (!cell.contains(GridUnclippedMark))
            widest = std::max(widest, measure(cell));
    }
    return static_cast<int>(std::min<qsizetype>(column.width, widest + 1));
}

LayoutTextMetrics MetricsOf(QPainter& painter)
{
    const PainterState state(painter);
    LayoutTextMetrics metrics = SetupLayoutTextFont(painter, painter.font(), 0);
    metrics.rowHeight = std::max(metrics.rowHeight, 1);
    return metrics;
}

/// In characters.
int WidthOf(const GridInfo& table)
{
    return std::accumulate(table.columns.begin(), table.columns.end(), 0,
                           [](int sum, const GridColumnInfo& column) { return sum + column.width; });
}

int RowsIn(QPainter& painter, const OutputArea& area, const GridInfo& table)
{
    area.Select(painter);
    const int reserved = 1 + (table.title.isEmpty() ? 0 : TitleRows);
    return std::max(area.rect.height() / MetricsOf(painter).rowHeight - reserved, 1);
}

void PrintCell(QPainter& painter, Rect cell, GridItemInfo text, int decimalOffset)
{
    const bool unclipped = text.contains(GridUnclippedMark);
    const bool rightAligned = text.contains(GridRightAlignMark);
    text.remove(GridUnclippedMark).remove(GridRightAlignMark);
    if (decimalOffset != 0)
        cell.left = GetDecimalAlignedX(painter, cell.left + decimalOffset, text, TheLocaleSettings().decimalSeparator);
    if (rightAligned) // The column's boundary lies a little inside the cell.
        cell.right -= cell.Height() / 4;
    if (unclipped)
        TextOutString(painter, cell.left, cell.top, text);
    else if (!text.isEmpty())
        TextOutClipped(painter, cell, text, rightAligned ? Qt::AlignRight : Qt::AlignLeft);
}

std::optional<int> Boundary(const std::vector<int>& boundaries, int index)
{
    const qsizetype position = index < 0 ? std::ssize(boundaries) + index : index;
    return position >= 0 && position < std::ssize(boundaries) ? std::optional(boundaries[position]) : std::nullopt;
}

void PrintGridLines(QPainter& painter, const GridInfo& table, const std::vector<int>& xs, const std::vector<int>& ys)
{
    // The outer boundaries lie just outside the area.
    painter.setClipping(false);
    for (const Rect& line : table.lines) {
        const auto left = Boundary(xs, line.left), right = Boundary(xs, line.right);
        const auto top = Boundary(ys, line.top), bottom = Boundary(ys, line.bottom);
        if (left && right && top && bottom)
            painter.drawLine(*left, *top, *right, *bottom);
    }
}

void TraceRow(const GridInfo& table, qsizetype row)
{
    if (TraceLevel() == TraceLevelOff)
        return;
    QString line;
    for (const GridColumnInfo& column : table.columns)
        line += column.cells.value(row) + u'#';
    WriteTrace(line);
}

} // namespace

void GridInfo::AddRow(const QStringList& cells)
{
    for (qsizetype column = 0; column < std::ssize(columns); ++column)
        columns[column].cells.append(cells.value(column));
}

int GridInfo::NeededWidth() const
{
    int width = 0;
    for (const GridColumnInfo& column : columns)
        width += std::min(NarrowedWidth(column.width), NeededWidthOf(column, &QString::size));
    return width;
}

GridSheetContent::GridSheetContent(std::vector<GridInfo> tables) : m_tables(std::move(tables))
{
    for (GridInfo& table : m_tables) {
        m_bars.push_back(ParseBars(table.bars));
        for (GridColumnInfo& column : table.columns) {
            column.width = NarrowedWidth(column.width);
            column.decimalPosition = std::clamp(column.decimalPosition, 0, WidestColumn);
        }
    }
}

GridSheetContent::Bars GridSheetContent::ParseBars(const QStringList& specifications)
{
    Bars bars;
    for (const QString& specification : specifications) {
        const QByteArray bytes = specification.toLatin1();
        NumberScanner scanner(bytes);
        int row = 0;
        int column = 0;
        Bar bar;
        if (scanner.ReadList(';', row, column, bar.percent) == 3 && scanner.Skip(';') && scanner.ReadHex(bar.color))
            bars.try_emplace({row, column}, bar);
    }
    return bars;
}

int GridSheetContent::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    m_pages.clear();
    FitColumns(painter, first.rect.width() < following.rect.width() ? first : following);
    for (std::size_t index = 0; index < m_tables.size(); ++index) {
        const GridInfo& table = m_tables[index];
        const RowPaging paging{RowsIn(painter, m_pages.empty() ? first : following, table),
                               RowsIn(painter, following, table)};
        for (int page = 0; page < paging.PageCount(table.RowCount()); ++page) {
            const qsizetype row = paging.FirstRowOf(page);
            m_pages.push_back({index, row, std::min<qsizetype>(paging.RowsOf(page), table.RowCount() - row)});
        }
    }
    return std::max(static_cast<int>(m_pages.size()), 1);
}

void GridSheetContent::FitColumns(QPainter& painter, const OutputArea& area)
{
    area.Select(painter);
    const int character = std::max(MetricsOf(painter).characterWidth, 1);
    int measured = 0;
    const auto measure = [&](const QString& text) {
        const bool goesOn = ++measured % CellsPerPause != 0 || GoesOn();
        return goesOn ? GetTextWidth(painter, text) / character + 1 : 0;
    };
    const int paperWidth = area.rect.width() / character;
    for (GridInfo& table : m_tables) {
        if (WidthOf(table) <= paperWidth)
            continue;
        std::vector<PrintedColumn> columns;
        for (const GridColumnInfo& column : table.columns)
            columns.push_back({column.width, NeededWidthOf(column, measure), HoldsWording(column)});
        ::FitColumns(columns, paperWidth, 1);
        for (std::size_t index = 0; index < columns.size(); ++index)
            table.columns[index].width = columns[index].width;
    }
}

bool GridSheetContent::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    if (m_pages.empty())
        return true;
    const auto [index, firstRow, rowCount] = m_pages[page];
    const GridInfo& table = m_tables[index];
    painter.setPen(ThinPen(painter));
    const LayoutTextMetrics metrics = MetricsOf(painter);
    const int marginX = metrics.lineHeight / 4;
    const int marginY = metrics.lineHeight / 8;
    const QRect place = CondenseTable(painter, area.rect, WidthOf(table) * metrics.characterWidth);
    int x = place.left();
    int y = place.top();
    std::vector<int> xs{x - marginX};
    std::vector<int> ys{y - marginY};

    if (!table.title.isEmpty()) {
        TextOutString(painter, x, y, table.title);
        y += TitleRows * metrics.rowHeight;
    }
    ys.push_back(y - marginY);
    for (const GridColumnInfo& column : table.columns) {
        const int right = std::min(x + column.width * metrics.characterWidth, place.right() + 1);
        PrintCell(painter, {x, y, right - 1, y + metrics.rowHeight}, column.header, 0);
        x = right;
        xs.push_back(x - marginX);
    }
    y += metrics.rowHeight;
    ys.push_back(y - marginY);
    for (qsizetype row = firstRow; row < firstRow + rowCount; ++row) {
        PrintRow(painter, index, row, {place.left(), y, place.right() + 1, y + metrics.rowHeight});
        TraceRow(table, row);
        y += metrics.rowHeight;
        ys.push_back(y - marginY);
    }
    ys.back() = y + marginY;
    PrintGridLines(painter, table, xs, ys);
    return true;
}

void GridSheetContent::PrintRow(QPainter& painter, std::size_t table, qsizetype row, const Rect& place) const
{
    const LayoutTextMetrics metrics = MetricsOf(painter);
    const std::vector<GridColumnInfo>& columns = m_tables[table].columns;
    int left = place.left;
    for (int index = 0; index < std::ssize(columns) && left < place.right; ++index) {
        const GridColumnInfo& column = columns[index];
        const GridItemInfo text = column.cells.value(row);
        Rect cell{left, place.top, left + column.width * metrics.characterWidth - 1, place.bottom};
        left = cell.right + 1;
        // Nothing stands behind the last column.
        const bool runsOn =
            index + 1 == std::ssize(columns) && m_tables[table].lines.empty() && !text.contains(GridRightAlignMark);
        PrintCell(painter, runsOn ? Rect{cell.left, cell.top, std::max(cell.right, place.right), cell.bottom} : cell,
                  text, column.decimalPosition * metrics.characterWidth);

        const auto found = m_bars[table].find({row, index});
        if (found == m_bars[table].end())
            continue;
        const Bar& bar = found->second;
        cell.bottom -= metrics.lineHeight / 10;
        FillRectColor(painter, cell, BarBackground);
        cell.right = cell.left + TruncateToInt(cell.Width() * std::clamp(bar.percent / WholeBar, 0.0f, 1.0f));
        FillGradientRect(painter, cell, bar.color, AdjustColor(bar.color, BarLightening, BarLightening, BarLightening),
                         Qt::Vertical);
    }
}
