#include "features/value_windows/ui/text/text_table.h"

#include "common/numbers/value_format.h"
#include "common/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/scan/history_buffers.h"
#include "features/value_windows/ui/live/texts.h"
#include "toolkit/paint/hls_color.h"
#include "toolkit/paint/primitives.h"
#include "toolkit/paint/qt_geometry.h"
#include "toolkit/paint/shared_fonts.h"
#include "toolkit/paint/text_drawing.h"

#include <QPainter>

namespace {

// In characters.
constexpr int MinNameWidth = 4;
constexpr int ShortColumnWidth = 11;
constexpr int DeviceWidth = 14;
constexpr int ValueWidth = 7; ///< without the decimals
constexpr int DigitsBeforePoint = 5;
constexpr int UnitWidth = 11;

constexpr int BlockMargin = 5;
constexpr int UnitGap = 4;
constexpr Color NumberColor = Rgb(0, 0, 128);
constexpr Color OddLineColor = 0xF8F8F8;
constexpr Color EvenLineColor = 0xFEFEFE;

int LengthOf(const QString& text)
{
    return static_cast<int>(text.size());
}

QString ShownName(const Channel& channel)
{
    const QString name = GetSourceName(channel);
    return name == "MATH" ? QStringLiteral("M") : name;
}

int ColumnLength(TextColumnMode mode, int longest, int heading)
{
    if (mode == TextColumnMode::Off)
        return 0;
    return std::max(heading, mode == TextColumnMode::Short ? std::min(longest + 1, ShortColumnWidth) : longest + 1);
}

void DrawLineBackgrounds(QPainter& painter, const QRect& area, int lines)
{
    const int height = GetTextHeight(painter);
    const QRect header(area.topLeft(), QSize(area.width(), height));
    FillGradientRect(painter, ToRect(header), ToColor(DialogGradientTop()), ToColor(DialogGradientBottom()),
                     Qt::Vertical);
    for (int line = 1; line <= lines; ++line)
        painter.fillRect(header.translated(0, line * height), ToQColor(line % 2 ? OddLineColor : EvenLineColor));
}

void DrawTexts(QPainter& painter, const std::vector<TextTableLabels::Label>& labels)
{
    for (const TextTableLabels::Label& label : labels) {
        painter.setPen(ToQColor(label.color));
        TextOutString(painter, label.place.x(), label.place.y(), label.text);
    }
}

} // namespace

void TextTable::RebuildChannelList(const std::vector<std::uint8_t>* selection)
{
    m_positions.clear();
    m_longestTag = m_longestComment = m_decimals = 0;
    m_nameWidth = MinNameWidth;
    int largestNumber = 0;
    for (const Channel* channel : SortedChannels(m_project)) {
        const int position = channel->number - 1;
        if (!channel->settings.display.Has(DisplayFlag::Text) || (selection && !TestBit(*selection, position)))
            continue;
        m_positions.push_back(position);
        largestNumber = std::max(largestNumber, channel->number);
        // With thousands of channels, it takes long to look at each name.
        if (channel->IsMath() || LengthOf(channel->settings.inputName) >= m_nameWidth)
            m_nameWidth = std::max(m_nameWidth, LengthOf(ShownName(*channel)) + 1);
        m_longestTag = std::max(m_longestTag, LengthOf(channel->settings.tag));
        m_longestComment = std::max(m_longestComment, LengthOf(channel->settings.comment));
        m_decimals = std::max(m_decimals, channel->settings.decimals);
    }
    m_numberWidth = LengthOf(QString::number(largestNumber)) + 1;
}

TextColumnMode TextTable::SuitableMode(TextColumnMode wanted, int longest)
{
    if (wanted == TextColumnMode::Off || longest == 0)
        return TextColumnMode::Off;
    return longest >= ShortColumnWidth ? wanted : TextColumnMode::Short;
}

TextTable::Columns TextTable::PlaceColumns(const QPainter& painter) const
{
    Columns at{};
    const int character = at.character = std::max(GetTextWidth(painter, "O"), 1);
    at.tagLength = ColumnLength(m_settings->tags, m_longestTag, LengthOf(LoadResourceText(text::Tag)) + 1);
    at.commentLength = ColumnLength(m_settings->comments, m_longestComment, LengthOf(LoadResourceText(text::Comment)));
    at.valueLength = (m_decimals > 0 ? m_decimals + 1 : 0) + ValueWidth + m_extraValueWidth;
    at.name = m_numberWidth * character;
    at.tag = at.name + m_nameWidth * character;
    at.comment = at.tag + at.tagLength * character;
    at.device = at.comment + at.commentLength * character;
    at.value = at.device + (m_settings->deviceColumn ? DeviceWidth * character : 0);
    at.point = at.value + (m_extraValueWidth + DigitsBeforePoint) * character;
    at.unit = at.value + (at.valueLength - 1) * character + UnitGap;
    at.blockWidth = at.value + (at.valueLength - 1 + UnitWidth) * character;
    return at;
}

TextPageLayout TextTable::Measure(const QPainter& painter, const QRect& area) const
{
    return {.rows = std::max(area.height() / std::max(GetTextHeight(painter), 1) - 1, 1),
            .blocks = std::max(area.width() / PlaceColumns(painter).blockWidth, 1)};
}

void TextTable::ForEachLine(const QPainter& painter, const QRect& area, int first,
                            const std::function<void(QPoint, const Channel*)>& show) const
{
    const TextPageLayout page = Measure(painter, area);
    const int blockWidth = PlaceColumns(painter).blockWidth;
    const int lineHeight = GetTextHeight(painter);
    const int shown = std::min(page.Capacity(), Count() - first);
    for (int index = 0; index < shown; ++index) {
        const QPoint block = area.topLeft() + QPoint(index / page.rows * blockWidth + BlockMargin, 0);
        const int row = index % page.rows;
        if (row == 0)
            show(block, nullptr);
        if (const Channel* channel = GetChannel(m_project, m_positions[first + index] + 1))
            show(block + QPoint(0, (row + 1) * lineHeight), channel);
    }
}

TextTableLabels TextTable::Labels(const QPainter& painter, const QRect& area, int first) const
{
    TextTableLabels result{area, std::min(Count() - first, Measure(painter, area).rows), painter.font()};
    const Columns columns = PlaceColumns(painter);
    ForEachLine(painter, area, first, [&](QPoint at, const Channel* channel) {
        if (channel)
            AddLabels(result.labels, columns, at, *channel, Target::Window);
        else
            AddHeader(result.labels, columns, at);
    });
    return result;
}

void TextTable::DrawLabels(QPainter& painter, const TextTableLabels& labels)
{
    painter.setFont(labels.font);
    DrawLineBackgrounds(painter, labels.area, labels.lines);
    DrawTexts(painter, labels.labels);
}

bool TextTable::Draw(QPainter& painter, const QRect& area, const HistoryScans& scan, int first, Target target)
{
    const Columns columns = PlaceColumns(painter);
    bool allFit = true;
    ForEachLine(painter, area, first, [&](QPoint at, const Channel* channel) {
        // Line by line, so that a page's text can be read and copied in this order.
        if (target == Target::Page) {
            LabelList labels;
            if (channel)
                AddLabels(labels, columns, at, *channel, target);
            else
                AddHeader(labels, columns, at);
            DrawTexts(painter, labels);
        }
        if (channel)
            allFit &= DrawValue(painter, columns, at, *channel, scan);
    });
    if (!allFit)
        ++m_extraValueWidth;
    return allFit;
}

void TextTable::AddHeader(LabelList& labels, const Columns& columns, QPoint at) const
{
    const auto put = [&](int x, Text heading) {
        labels.push_back({at + QPoint(x, 0), LoadResourceText(heading), m_settings->textColor});
    };
    put(0, text::Number);
    put(columns.name, text::ChannelNameHeading);
    if (columns.tagLength > 0)
        put(columns.tag, text::Tag);
    if (columns.commentLength > 0)
        put(columns.comment, text::Comment);
    if (m_settings->deviceColumn)
        put(columns.device, text::Device);
    put(columns.value + 2 * columns.character, text::Value);
    put(columns.unit, text::Unit);
}

void TextTable::AddLabels(LabelList& labels, const Columns& columns, QPoint at, const Channel& channel,
                          Target target) const
{
    const Color color = m_settings->textColor;
    const auto put = [&](int x, const QString& label) { labels.push_back({at + QPoint(x, 0), label, color}); };
    labels.push_back({at, QString::number(channel.number) + u':', target == Target::Window ? NumberColor : color});
    put(columns.name, ShownName(channel));
    if (columns.tagLength > 0)
        put(columns.tag, channel.settings.tag.left(columns.tagLength - 1));
    if (columns.commentLength > 0)
        put(columns.comment, channel.settings.comment.left(columns.commentLength - 1));
    if (m_settings->deviceColumn)
        put(columns.device, GetChannelDeviceName(channel));
    put(columns.unit, channel.settings.unit);
}

bool TextTable::DrawValue(QPainter& painter, const Columns& columns, QPoint at, const Channel& channel,
                          const HistoryScans& scan) const
{
    const ScanChannelInfo info = scan.Value(0, channel.number - 1);
    const ValueText value = FormatValueOrStatus(info.value, info.status, columns.valueLength, channel.settings.decimals,
                                                GetFormatFlags(channel) | ValueFormat::LeftAligned);
    const Color plain = m_settings->useChannelColor ? ShadeOnWhite(channel.settings.color) : m_settings->textColor;
    painter.setPen(ToQColor(GetStatusColor(channel, info.status, plain)));
    const int start = TextOutDecimalAligned(painter, at.x() + columns.point, at.y(), value.ToString());
    return start >= at.x() + columns.value - columns.character;
}

QSize TextWindowDefaultSize(const CProject& project, QSize limit)
{
    constexpr int CharacterWidth = 10;
    constexpr int LineHeight = 15;
    constexpr int FrameWidth = 10;
    constexpr int FrameHeight = 40;
    constexpr int FewChannels = 6;
    constexpr int FewChannelsHeight = 5;
    int count = 0, name = MinNameWidth, decimals = 0, tag = 0, comment = 0;
    for (const Channel& channel : project.channels) {
        if (!channel.settings.display.Has(DisplayFlag::Text))
            continue;
        ++count;
        name = std::max(name, LengthOf(GetSourceName(channel)) + 1);
        decimals = std::max(decimals, channel.settings.decimals);
        tag = channel.settings.tag.isEmpty() ? tag : ShortColumnWidth;
        comment = channel.settings.comment.isEmpty() ? comment : ShortColumnWidth;
    }
    const int extraHeight = FrameHeight + (count < FewChannels ? FewChannelsHeight : 0);
    const int otherLines = project.run.kind.HasAny({RunKind::Test, RunKind::Reference}) ? 2 : 1;
    const int rows = std::max((limit.height() - extraHeight) / LineHeight - otherLines, 1);
    const int number = LengthOf(QString::number(project.channels.Count())) + 1;
    const int block = (number + name + decimals + ValueWidth + UnitWidth + tag + comment) * CharacterWidth;
    const QSize wanted = count > rows ? QSize((count / rows + 1) * block + FrameWidth, limit.height())
                                      : QSize(block + FrameWidth, (count + otherLines) * LineHeight + extraHeight);
    return wanted.boundedTo(limit);
}
