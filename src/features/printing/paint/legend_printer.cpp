#include "features/printing/paint/legend_printer.h"

#include "common/connector.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/project.h"
#include "features/printing/paint/layout_printer.h"
#include "features/printing/paint/multi_frame.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/text_drawing.h"

namespace {

using enum LegendColumn;

constexpr std::array Columns{Number, Name, Unit, Tag, Comment, Device};
constexpr int NumberCharacters = 3;
constexpr int SampleCharacters = 4;
constexpr double SampleLinesPerInch = 25.4;
constexpr Color White = 0xFFFFFF;

QString ColumnText(const Channel& channel, LegendColumn column)
{
    const ChannelSettings& settings = channel.settings;
    switch (column) {
    case Number:
        return QString::number(channel.number);
    case Name:
        return settings.inputName;
    case Unit:
        return settings.unit.isEmpty() ? QString() : u'[' + settings.unit + u']';
    case Tag:
        return settings.tag;
    case Comment:
        return settings.comment;
    default:
        return GetChannelDeviceName(channel);
    }
}

} // namespace

LegendPrinter::LegendPrinter(const PrintScope& scope) : m_scope(scope), m_widths{{Number, NumberCharacters}}
{
    ListChannels({});
}

/// Without numbers, the curves of the printout.
void LegendPrinter::ListChannels(const std::vector<int>& numbers)
{
    m_channels.clear();
    m_next = 0;
    if (!m_scope.project || !m_scope.legend)
        return;
    const ChannelList& channels = m_scope.project->channels;
    for (const int number : numbers) {
        if (const Channel* channel = channels.Find(number))
            m_channels.push_back(channel);
    }
    const BitBuffer& shown = m_scope.legend->channels;
    for (int position = 0; numbers.empty() && position < channels.Count(); ++position) {
        if (shown.empty() || TestBit(shown, position))
            m_channels.push_back(&channels[position]);
    }
}

void LegendPrinter::FollowFrame(const LayoutItem& frame)
{
    const bool graphic = frame.frameType == FrameType::Graphic && m_scope.project && m_scope.legend;
    if (graphic && frame.channelMode == FrameChannels::Selected)
        ListChannels({frame.channels.begin(), frame.channels.end()});
    else if (graphic && frame.channelMode == FrameChannels::OfWindowLayout)
        ListChannels(Connected<OutputFrames>().WindowLayoutChannels(*m_scope.project, frame.windowLayoutName));
    else
        ListChannels({});
}

void LegendPrinter::Print(QPainter& painter, const LayoutItem& legend, const Rect& rect)
{
    const std::size_t count = std::min<std::size_t>(std::max(legend.legendRows, 0), m_channels.size() - m_next);
    if (count == 0)
        return;
    const std::span rows = std::span(m_channels).subspan(m_next, count);
    m_next += count;
    for (const Channel* channel : rows) {
        for (const LegendColumn column : Columns)
            m_widths[column] = std::max<int>(m_widths[column], ColumnText(*channel, column).size() + 1);
    }

    const PainterState state(painter);
    painter.setFont(CreateLayoutItemFont(painter, legend));
    const int rowHeight = rect.Height() / legend.legendRows;
    const int right = rect.right + rowHeight / 2;
    const int bottom = rect.top + rowHeight * legend.legendRows + rowHeight / 2;
    painter.setPen(ThinPen(painter));
    DrawRectOutline(painter, rect.left, rect.top, right, bottom);
    painter.setClipRect(ToQRect({rect.left, rect.top, rect.right, bottom}), Qt::IntersectClip);
    Rect row{rect.left, rect.top, rect.right, rect.top + rowHeight};
    for (const Channel* channel : rows) {
        PrintRow(painter, legend, *channel, row);
        row = row.Translated(0, rowHeight);
    }
}

void LegendPrinter::PrintRow(QPainter& painter, const LayoutItem& legend, const Channel& channel, const Rect& row)
{
    const int character = GetCharCellSize(painter).width;
    const int middle = row.top + row.Height() / 2;
    const Color curve = m_scope.legend->colorOf(channel);
    painter.setPen(QPen(ToQColor(curve == White ? 0 : curve), painter.device()->logicalDpiY() / SampleLinesPerInch));
    painter.drawLine(row.left + character, middle, row.left + (SampleCharacters - 1) * character, middle);

    painter.setPen(ToQColor(legend.color));
    int x = row.left + SampleCharacters * character;
    for (const LegendColumn column : Columns) {
        if (!legend.legendColumns.Has(column))
            continue;
        TextOutString(painter, x, row.top, ColumnText(channel, column));
        x += m_widths[column] * character;
    }
}
