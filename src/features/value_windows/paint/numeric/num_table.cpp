#include "features/value_windows/paint/numeric/num_table.h"

#include "common/format.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/time_base.h"
#include "engine/settings/program/settings.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"
#include "workbench/texts.h"

#include <QFontMetrics>
#include <QPainter>

#include <bit>

namespace {

constexpr int TimeColumnChars = 21;
constexpr std::uint32_t AllHeaders = 0x3F;
constexpr int HeaderTopMargin = 2;

constexpr Color HeaderTop = Rgb(237, 237, 237);
constexpr Color HeaderBottom = Rgb(250, 250, 250);
constexpr Color EvenRow = Rgb(241, 241, 241);
constexpr Color OddRow = Rgb(249, 249, 249);
constexpr Color SelectedRow = Rgb(230, 230, 230);
constexpr Color MarkedTime = Rgb(0, 0, 128);
constexpr Color DamagedTime = Rgb(128, 0, 0);
constexpr Color DamagedValue = Rgb(255, 0, 0);

QString HoursText(double elapsed)
{
    constexpr int Sixty = 60;
    const auto seconds = static_cast<std::int64_t>(elapsed);
    return Format("%05dh:%02dm:%02ds", static_cast<int>(seconds / Sixty / Sixty),
                  static_cast<int>(seconds / Sixty % Sixty), static_cast<int>(seconds % Sixty));
}

} // namespace

NumTable::NumTable(CProject& project, NumSource source, NumTableLook tableLook)
    : records(project, std::move(source)), look(std::move(tableLook)), m_project(project)
{
}

Flags<NumHeader> NumTable::DefaultHeaders(const CProject& project)
{
    Flags<NumHeader> headers{NumHeader::Number, NumHeader::Unit, NumHeader::ChannelName};
    for (const Channel& channel : project.channels) {
        if (!channel.settings.tag.isEmpty())
            headers.Set(NumHeader::Tag);
        if (!channel.settings.comment.isEmpty())
            headers.Set(NumHeader::Comment);
    }
    return headers;
}

bool NumTable::IsChannelShown(const Channel& channel) const
{
    const bool computable = !IsReference() && !channel.prepared.compiledFormula.isEmpty();
    return channel.settings.display.Has(DisplayFlag::Text) && (channel.IsStored() || computable);
}

std::vector<int> NumTable::ShownChannels(const BitBuffer& subset) const
{
    std::vector<int> positions;
    for (const Channel* channel : SortedChannels(m_project, subset)) {
        if (IsChannelShown(*channel))
            positions.push_back(channel->number - 1);
    }
    return positions;
}

NumCells NumTable::MeasureCells(const QFontMetrics& font, QSize area) const
{
    NumCells cells{.charWidth = font.horizontalAdvance(u'0') + 1, .lineHeight = std::max(font.height(), 1)};
    cells.headerHeight = cells.lineHeight * std::popcount(look.headers.Raw() & AllHeaders) + cells.lineHeight / 2;
    cells.rowHeight = (cells.lineHeight + cells.lineHeight / 10) * (IsReference() ? 2 : 1);
    cells.columnWidth = cells.charWidth * std::max(Settings()->display.numericColumnChars, 1);
    cells.timeColumnWidth = cells.charWidth * TimeColumnChars;
    cells.rows = std::max((area.height() - cells.headerHeight) / cells.rowHeight, 1);
    cells.columns = std::max((area.width() - cells.timeColumnWidth) / cells.columnWidth, 1);
    return cells;
}

QStringList NumTable::HeaderLines(const Channel& channel) const
{
    const ChannelSettings& settings = channel.settings;
    QStringList lines;
    const auto add = [&](NumHeader line, const QString& text) {
        if (look.headers.Has(line))
            lines += text;
    };
    add(NumHeader::Number, Format("%3d", channel.number));
    add(NumHeader::Unit, Format("[%s]", settings.unit));
    add(NumHeader::Tag, settings.tag);
    add(NumHeader::Comment, settings.comment);
    if (channel.IsStored()) {
        add(NumHeader::ChannelName, settings.inputName);
        add(NumHeader::Device, Format("%s-%d", GetDeviceTypeName(settings.deviceType), settings.specifier));
    }
    return lines;
}

bool NumTable::IsCurrentReference(const NumRow& row) const
{
    return IsReference() && row.valid && row.record == m_project.settings.zeroMeasurement.selected;
}

QString NumTable::TimeText(const NumRow& row, TimeValue origin) const
{
    if (!row.valid)
        return LoadResourceText(text::RecordModified);
    const QString time = look.relativeHours ? HoursText(row.time - origin)
                                            : ProjectTimeToText(m_project, row.time, look.relativeTime, origin);
    return IsCurrentReference(row) ? time + u'*' : time;
}

void NumTable::Paint(QPainter& painter, const QRect& area, const NumPage& page) const
{
    if (page.rows.empty())
        return;
    const PainterState saved(painter);
    painter.setClipRect(area, Qt::IntersectClip);
    const NumCells cells = MeasureCells(painter.fontMetrics(), area.size());
    PaintHeader(painter, area, cells, page);
    QRect line(area.left(), area.top() + cells.headerHeight, area.width(), cells.rowHeight);
    bool even = true;
    for (const NumRow& row : page.rows) {
        const bool selected = selection && selection->Contains(row.record);
        if (selected || shaded)
            painter.fillRect(line.adjusted(1, 0, -2, 0), ToQColor(selected ? SelectedRow : even ? EvenRow : OddRow));
        PaintTime(painter, line, cells, row, page.origin);
        PaintValues(painter, line, cells, row, static_cast<int>(page.positions.size()));
        line.translate(0, cells.rowHeight);
        even = !even;
    }
}

void NumTable::PaintHeader(QPainter& painter, const QRect& area, const NumCells& cells, const NumPage& page) const
{
    const QRect band(area.topLeft(), QSize(area.width(), cells.headerHeight - 1));
    if (shaded)
        FillGradientRect(painter, ToRect(band), HeaderTop, HeaderBottom, Qt::Vertical);
    painter.setPen(Qt::black);
    if (IsReference())
        painter.drawLine(band.bottomLeft(), band.bottomRight());
    painter.setPen(ToQColor(look.textColor));
    QRect column(area.left() + cells.timeColumnWidth, 0, cells.columnWidth - 1, cells.lineHeight);
    for (const int position : page.positions) {
        column.moveTop(area.top() + HeaderTopMargin);
        for (const QString& text : HeaderLines(m_project.channels[position])) {
            const QString shown = painter.fontMetrics().elidedText(text, Qt::ElideRight, column.width());
            TextOutClipped(painter, ToRect(column), shown);
            column.translate(0, cells.lineHeight);
        }
        column.translate(cells.columnWidth, 0);
    }
}

void NumTable::PaintTime(QPainter& painter, const QRect& line, const NumCells& cells, const NumRow& row,
                         TimeValue origin) const
{
    const QString time = TimeText(row, origin);
    const int x = line.left() + cells.charWidth / 3;
    const bool marked = IsReference() ? IsCurrentReference(row) : row.endsPause;
    painter.setPen(ToQColor(!row.valid ? DamagedTime : marked ? MarkedTime : look.textColor));
    TextOutString(painter, x, line.top(), time);
    if (!row.valid)
        return;
    if (IsReference()) {
        const std::vector<ZMInfo>& entries = m_project.settings.zeroMeasurement.records;
        if (row.record < std::ssize(entries))
            TextOutString(painter, x, line.top() + cells.lineHeight, entries[row.record].name);
        painter.setPen(Qt::black);
        painter.drawLine(line.left(), line.bottom() - 1, line.right(), line.bottom() - 1);
    } else if (row.startsSection || row.endsPause) {
        painter.setPen(Qt::black);
        DrawRectOutline(painter, line.left() + 1, line.top(),
                        line.left() + GetTextWidth(painter, time) + cells.charWidth / 2, line.top() + cells.lineHeight);
    }
}

void NumTable::PaintValues(QPainter& painter, const QRect& line, const NumCells& cells, const NumRow& row,
                           int columns) const
{
    const NumCell damaged{QStringLiteral("*****"), DamagedValue};
    for (int column = 0; column < columns; ++column) {
        const NumCell& cell = row.valid ? row.cells[column] : damaged;
        painter.setPen(ToQColor(cell.alarmColor.value_or(look.textColor)));
        TextOutString(painter, line.left() + cells.timeColumnWidth + column * cells.columnWidth, line.top(), cell.text);
    }
}
