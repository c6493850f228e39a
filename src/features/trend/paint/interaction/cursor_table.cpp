#include "features/trend/paint/interaction/cursor_table.h"

#include "common/format.h"
#include "common/numbers/value_format.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/texts.h"
#include "engine/project/scan/time_base.h"
#include "features/trend/paint/interaction/graph_cursors.h"
#include "features/trend/paint/interaction/texts.h"
#include "features/trend/paint/state/graph_state.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/primitives.h"

#include <QPainter>

#include <algorithm>

namespace {

// In character cells.
constexpr int ChannelHeaderColumn = 4;
constexpr int NameColumns = 11;
constexpr int GapColumns = 2;
constexpr int NumberColumns = 11;
constexpr int ValueColumns = 21;

constexpr int ValueWidth = 11;
constexpr int DifferenceWidth = 9;
constexpr int DifferenceDecimals = 4;
constexpr int PrintPoints = 8;

QString NameOf(const Channel& channel)
{
    return Format("%03d: %-6s", channel.number, channel.settings.inputName);
}

QString CursorHeading(const GraphState& state, int cursor)
{
    const bool relative = state.displayType == DisplayType::RelativeTime;
    return Format("C%d: %s", cursor + 1,
                  ProjectTimeToText(state.project, state.cursors[cursor].time, relative, state.startTime));
}

std::optional<ScanChannelInfo> ValueAt(const GraphCursor& cursor, const Channel& channel)
{
    if (!cursor.on || channel.number > std::ssize(cursor.scan))
        return std::nullopt;
    return cursor.scan[channel.number - 1];
}

} // namespace

CursorTable::CursorTable(const GraphState& state, const QPainter& painter)
    : m_state(state),
      m_channels(SortedChannels(state.project, HasChannelGroups(state.project) ? ShownChannels(state) : BitBuffer())),
      m_cell(GetCharCellSize(painter))
{
    std::erase_if(m_channels, [](const Channel* channel) {
        return channel->settings.deviceType == MathDeviceType && channel->settings.formula.isEmpty();
    });
    const auto widen = [&](int& width, const QString& content, const Text& header) {
        if (!content.isEmpty())
            width = std::max({width, GetTextWidth(painter, content), GetTextWidth(painter, LoadResourceText(header))});
    };
    m_nameWidth = NameColumns * m_cell.width;
    for (const Channel* channel : m_channels) {
        widen(m_nameWidth, NameOf(*channel) + u' ', text::Channel);
        widen(m_tagWidth, channel->settings.tag, text::Tag);
        widen(m_commentWidth, channel->settings.comment, text::Comment);
    }
    m_valueColumnWidth = std::max(ValueColumns * m_cell.width,
                                  GetTextWidth(painter, CursorHeading(state, 0)) + GapColumns * m_cell.width);
}

int CursorTable::RowsFit(int height) const
{
    return std::max((height - HeaderHeight()) / LineHeight(), 1);
}

int CursorTable::TagX() const
{
    return m_nameWidth;
}

int CursorTable::CommentX() const
{
    return TagX() + m_tagWidth + m_cell.width;
}

int CursorTable::ValueX(int column) const
{
    return CommentX() + m_commentWidth + GapColumns * m_cell.width + column * m_valueColumnWidth;
}

int CursorTable::Draw(QPainter& painter, const Rect& area, int topRow) const
{
    DrawHeader(painter, {area.left, area.top});
    int y = area.top + HeaderHeight();
    for (int row = topRow; row < std::min(ListedCount(), topRow + RowsFit(area.Height())); ++row) {
        DrawRow(painter, {area.left, y}, *m_channels[row]);
        y += LineHeight();
    }
    return y;
}

void CursorTable::DrawHeader(QPainter& painter, Point origin) const
{
    const auto write = [&](int x, const QString& text) { TextOutString(painter, origin.x + x, origin.y, text); };
    write(m_cell.width, "#");
    write(ChannelHeaderColumn * m_cell.width, LoadResourceText(text::Channel));
    if (m_tagWidth > 0)
        write(TagX(), LoadResourceText(text::Tag));
    if (m_commentWidth > 0)
        write(CommentX(), LoadResourceText(text::Comment));
    int column = 0;
    for (const int cursor : {0, 1}) {
        if (m_state.cursors[cursor].on)
            write(ValueX(column++), CursorHeading(m_state, cursor));
    }
    if (m_state.cursors[1].on)
        write(ValueX(column) + ChannelHeaderColumn * m_cell.width, "C2 - C1");
}

void CursorTable::DrawRow(QPainter& painter, Point origin, const Channel& channel) const
{
    const ChannelSettings& settings = channel.settings;
    TextOutString(painter, origin.x, origin.y, NameOf(channel));
    TextOutString(painter, origin.x + TagX(), origin.y, settings.tag);
    TextOutString(painter, origin.x + CommentX(), origin.y, settings.comment);

    int column = 0;
    const auto writeValue = [&](const QString& number) {
        const int right = origin.x + ValueX(column++) + NumberColumns * m_cell.width;
        TextOutRightAligned(painter, right, origin.y, number.trimmed());
        TextOutString(painter, right + m_cell.width, origin.y, settings.unit);
    };
    const std::optional<ScanChannelInfo> first = ValueAt(m_state.cursors[0], channel);
    const std::optional<ScanChannelInfo> second = ValueAt(m_state.cursors[1], channel);
    for (const auto& value : {first, second}) {
        if (value) {
            writeValue(FormatValueOrStatusString(value->value, value->status, ValueWidth, settings.decimals,
                                                 GetFormatFlags(channel)));
        }
    }
    if (!first || !second)
        return;
    const double difference = static_cast<double>(second->value) - first->value;
    writeValue(first->IsValid() && second->IsValid()
                   ? FormatMeasurementValueString(difference, DifferenceWidth, DifferenceDecimals)
                   : QString("  *****  "));
}

Rect PrintCursorTable(const GraphState& state, QPainter& painter, const Rect& area)
{
    const PainterState saved(painter);
    painter.setFont(MakeFont("System", state.layout.pixelsPerInchY * PrintPoints / PointsPerInch));
    painter.setPen(Qt::black);
    const Rect upperHalf{area.left, area.top, area.right, area.top + area.Height() / 2};
    const int end = CursorTable(state, painter).Draw(painter, upperHalf, 0) + GetTextHeight(painter);
    return {area.left, std::min(end, upperHalf.bottom), area.right, area.bottom};
}
