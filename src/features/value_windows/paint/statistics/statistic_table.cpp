#include "features/value_windows/paint/statistics/statistic_table.h"

#include "common/format.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "features/analysis/statistics/statistic_cells.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/printing/paint/column_fitting.h"

#include <algorithm>
#include <ranges>

namespace {

constexpr int HeaderLines = 3;
constexpr int HeadingMargin = 2;
constexpr std::size_t FewestColumns = 2;
constexpr int NarrowestText = 9; // characters
constexpr Color HeaderTop = 0xEDEDED;
constexpr Color HeaderBottom = 0xFAFAFA;
constexpr QColor EvenRow{0xF1, 0xF1, 0xF1};
constexpr QColor OddRow{0xF9, 0xF9, 0xF9};

bool ShowsValues(StatisticColumn column)
{
    return column >= StatisticColumn::Minimum && column <= StatisticColumn::MeanKineticTemperature;
}

bool IsText(StatisticColumn column)
{
    return column == StatisticColumn::Tag || column == StatisticColumn::Comment;
}

std::vector<const Channel*> ChannelsToPrint(CProject& project, const MultiFramePrintJob& job)
{
    std::vector<const Channel*> channels;
    for (const Channel* channel : SortedChannels(project)) {
        if (job.scanCount > 0 && channel->number <= std::ssize(job.channelSelection) &&
            job.channelSelection[channel->number - 1])
            channels.push_back(channel);
    }
    return channels;
}

} // namespace

StatisticTable::StatisticTable(const CProject& project, const MultiFramePrintJob& job, StatisticTableLook look)
    : m_project(project), m_job(job), m_look(std::move(look))
{
}

int StatisticTable::HeaderHeight() const
{
    return HeaderLines * m_look.cell.height;
}

int StatisticTable::RowsIn(const QRect& area) const
{
    return std::max((area.height() - HeaderHeight()) / m_look.cell.height, 0);
}

std::vector<StatisticTable::PlacedColumn> StatisticTable::MeasureColumns() const
{
    const int extraCharacters = StatisticExtraCharacters(m_project);
    std::vector<PlacedColumn> columns;
    for (std::size_t position = 0; position < m_job.columns.size(); ++position) {
        const StatisticColumn id = m_job.columns[position];
        columns.push_back({id, 0, GetStatisticColumnWidth(m_job, id, m_look.cell.width, extraCharacters)});
        if (position == 0)
            position += m_look.skippedColumns;
    }
    return columns;
}

void StatisticTable::PlaceColumns(std::vector<PlacedColumn>& columns, const QRect& area) const
{
    if (m_look.onPaper)
        FitToPaper(columns, area.width());

    int left = area.left();
    std::size_t count = 0;
    for (PlacedColumn& column : columns) {
        if (left + column.width > area.right() && count >= FewestColumns)
            break;
        column.left = left;
        left += column.width;
        ++count;
    }
    columns.resize(count);
}

int StatisticTable::WidthOf(const std::vector<PlacedColumn>& columns, bool withCutTexts) const
{
    const int narrowestText = NarrowestText * m_look.cell.width;
    int total = 1;
    for (const PlacedColumn& column : columns)
        total += withCutTexts && IsText(column.id) ? std::min(column.width, narrowestText) : column.width;
    return total;
}

/// Rather cuts texts than leaves out values, and rather leaves out values than their unit, which is the last column.
void StatisticTable::FitToPaper(std::vector<PlacedColumn>& columns, int width) const
{
    while (WidthOf(columns, true) > width && columns.size() > FewestColumns + 1)
        columns.erase(columns.end() - 2);
    for (PlacedColumn& column : columns | std::views::reverse) {
        if (IsText(column.id))
            column.width -= std::clamp(WidthOf(columns, false) - width, 0,
                                       std::max(column.width - NarrowestText * m_look.cell.width, 0));
    }
}

void StatisticTable::Draw(QPainter& painter, const QRect& place, std::span<const Channel* const> channels) const
{
    const PainterState saved(painter);
    painter.setClipRect(place);
    std::vector<PlacedColumn> columns = MeasureColumns();
    const QRect area = m_look.onPaper ? CondenseTable(painter, place, WidthOf(columns, true) + 1) : place;
    PlaceColumns(columns, area);
    const int lineHeight = m_look.cell.height;
    const int titlesTop = area.top() + HeaderHeight() - lineHeight;

    if (m_look.shaded)
        FillGradientRect(painter, ToRect(QRect(area.topLeft(), QSize(area.width(), HeaderHeight() - 1))), HeaderTop,
                         HeaderBottom, Qt::Vertical);
    painter.setPen(m_look.textColor);
    TextOutString(painter, area.left() + HeadingMargin, area.top() + HeadingMargin, m_look.heading);
    for (const PlacedColumn& column : columns)
        TextOutCentered(painter, column.left + column.width / 2, titlesTop, StatisticColumnHeader(column.id));

    int top = area.top() + HeaderHeight();
    for (std::size_t row = 0; row < channels.size(); ++row, top += lineHeight) {
        if (m_look.shaded)
            painter.fillRect(area.left(), top, area.width(), lineHeight, row % 2 == 0 ? EvenRow : OddRow);
        for (const PlacedColumn& column : columns)
            DrawCell(painter, column, top, *channels[row]);
    }

    painter.setPen(m_look.lineColor);
    for (std::size_t position = 1; position < columns.size(); ++position) {
        const int x = columns[position].left - m_look.cell.width / 3;
        painter.drawLine(x, titlesTop, x, m_look.linesToBottom ? area.bottom() : top);
    }
}

void StatisticTable::DrawCell(QPainter& painter, const PlacedColumn& column, int top, const Channel& channel) const
{
    const int margin = m_look.cell.width / 2;
    const QString text = StatisticCellText(m_job, channel, column.id);
    painter.setPen(m_look.textColor);
    if (!ShowsValues(column.id)) {
        const QRect cell(column.left + margin, top, column.width - 2 * margin, m_look.cell.height);
        if (column.id == StatisticColumn::Unit) // It is the last, and may run on.
            TextOutString(painter, cell.left(), top, text);
        else
            TextOutClipped(painter, ToRect(cell), text);
        return;
    }
    // By their right ends, for the blanks that fill the texts are narrower than digits.
    const int valueWidth = m_look.cell.width * StatisticValueWidth(m_job);
    TextOutRightAligned(painter, column.left + std::min(valueWidth, column.width) - m_look.cell.width, top,
                        text.trimmed());
    painter.setPen(m_look.timeColor);
    TextOutString(painter, column.left + valueWidth, top,
                  StatisticCellTime(m_project, m_job.ResultOf(channel), column.id));
}

StatisticPrintout::StatisticPrintout(CProject& project, MultiFramePrintJob job)
    : m_project(project), m_channels(project), m_job(std::move(job))
{
}

PrintScope StatisticPrintout::Scope(const QString& printId, const QString& dataFile) const
{
    PrintScope scope{&m_project, printId, m_job.range, {}, dataFile};
    scope.exactEnd = m_job.exactEnd;
    for (const Channel* channel : ChannelsToPrint(m_project, m_job))
        scope.channels.push_back(channel->number);
    return scope;
}

StatisticTable StatisticPrintout::TableIn(QPainter& painter, const OutputArea& area) const
{
    area.Select(painter);
    const int letter = GetTextWidth(painter, "X");
    StatisticTableLook look{.onPaper = true};
    look.cell = {letter + letter / 10, GetTextHeight(painter)};
    look.shaded = !area.fill;
    look.textColor = look.timeColor = ToQColor(area.textColor);
    if (m_job.range.first != 0)
        look.heading = StatisticRangeLine(m_project, m_job, m_job.scanCount > 0 ? m_job.scanned : m_job.range);
    return {m_project, m_job, look};
}

int StatisticPrintout::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    m_paging = {TableIn(painter, first).RowsIn(first.rect), TableIn(painter, following).RowsIn(following.rect)};
    m_rows = ChannelsToPrint(m_project, m_job);
    return m_paging.PageCount(std::ssize(m_rows));
}

bool StatisticPrintout::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    if (m_channels.WereReplaced())
        return false;
    const auto startOf = [&](int index) {
        return m_rows.begin() + std::min<qint64>(m_paging.FirstRowOf(index), std::ssize(m_rows));
    };
    TableIn(painter, area).Draw(painter, area.rect, {startOf(page), startOf(page + 1)});
    return true;
}
