#include "features/export/paint/export_listing.h"

#include "common/format.h"
#include "common/texts.h"
#include "engine/project/model/channels/channel_ops.h"
#include "features/export/export_header.h"
#include "features/export/texts.h"
#include "features/printing/texts.h"
#include "toolkit/paint/text_drawing.h"

namespace {

constexpr int PageHeaderLines = 2;
constexpr int TableLineRoom = 2;
constexpr int BatchBlockRoom = 7;
constexpr int PlainColumnCharacters = 14;
constexpr int CharactersBesideUnit = 16;
constexpr int LeastDecimals = 4;

int Longest(const std::vector<const Channel*>& channels, QString ChannelSettings::*member)
{
    qsizetype longest = 0;
    for (const Channel* channel : channels)
        longest = std::max(longest, (channel->settings.*member).size());
    return static_cast<int>(longest);
}

QStringList FormulaLines(const std::vector<const Channel*>& channels)
{
    QStringList lines;
    for (const Channel* channel : channels) {
        if (channel->settings.options.Has(ChannelOption::MathOn) && !channel->settings.formula.isEmpty())
            lines.append(Format("%3d: %s", channel->number, channel->settings.formula));
    }
    return lines;
}

QStringList ReferenceLines(const std::vector<const Channel*>& channels)
{
    QStringList lines;
    for (const Channel* channel : channels) {
        if (channel->settings.zeroCorrection != ZeroCorrection::Off)
            lines.append(Format("%3d: %s", channel->number, ReferenceValueText(*channel).value_or("*****")));
    }
    return lines;
}

QString TimeText(const ExportRows& rows, RowTimeText& time, const ExportSettings& settings)
{
    constexpr int SecondsWidth = 11;
    constexpr int SecondsDecimals = 3;
    if (rows.Index() == ExportIndex::Seconds)
        return FormatMeasurementValueString(rows.Seconds(), SecondsWidth, SecondsDecimals, ValueFormat::LeftFilled);
    if (rows.Index() > ExportIndex::Seconds)
        return {};
    time.Set(rows.Time());
    const QByteArray clock = FormatExportLine(settings, time.Time());
    return FromCodePage(rows.Index() == ExportIndex::Time ? clock : time.Date() + ' ' + clock);
}

} // namespace

ExportListing::ExportListing(const CProject& project, const ExportSettings& settings, ExportRows& rows)
    : m_projectName(project.Name()), m_withUnits(settings.items.number), m_columns(rows.Columns())
{
    std::vector<const Channel*> marked;
    for (const int number : ExportMarkedChannels(project)) {
        marked.push_back(project.channels.Find(number));
        m_mostDecimals = std::max(m_mostDecimals, marked.back()->settings.decimals);
    }
    m_longestUnit = Longest(marked, &ChannelSettings::unit);

    const ExportHeaderItems& items = settings.items;
    if (items.projectInfo)
        AddProjectInfo(project);
    if (items.number)
        AddChannelTable(marked, items);
    if (const QStringList formulas = FormulaLines(marked); items.formula && !formulas.isEmpty())
        AddChannelBlock(text::GridFormula, formulas);
    if (items.referenceValue && !project.settings.zeroMeasurement.records.empty())
        AddChannelBlock(text::GridZeroCorrection, ReferenceLines(marked));
    if (items.batchInfo)
        AddBatch(project);
    ReadRows(project, settings, rows);
}

void ExportListing::AddProjectInfo(const CProject& project)
{
    for (const LabelledText& field : ProjectInfoFields(project))
        m_header.push_back({field.label + ": " + field.text});
    for (const QString& line : ProjectInfoLines(project))
        m_header.push_back({line});
}

void ExportListing::AddChannelTable(const std::vector<const Channel*>& channels, const ExportHeaderItems& items)
{
    const int commentWidth = Longest(channels, &ChannelSettings::comment);
    const int tagWidth = Longest(channels, &ChannelSettings::tag);
    for (const Channel* channel : channels) {
        const ChannelSettings& settings = channel->settings;
        const QString name = channel->IsStored() ? settings.inputName.rightJustified(MaxInputNameLength) : "   ";
        m_header.push_back(
            {Format("%3d/%s %-10s %-6s %s %s", channel->number, name, GetDeviceTypeName(settings.deviceType),
                    settings.unit, items.comment ? settings.comment.leftJustified(commentWidth) : " ",
                    items.tag ? settings.tag.leftJustified(tagWidth) : " "),
             {.room = TableLineRoom}});
    }
}

void ExportListing::AddChannelBlock(Text title, const QStringList& lines)
{
    m_header.push_back({Format("%s:", title), {.gap = 1, .room = TableLineRoom}});
    for (const QString& line : lines)
        m_header.push_back({line, {.room = TableLineRoom}});
}

void ExportListing::AddBatch(const CProject& project)
{
    const std::optional<BatchTexts> batch = DescribeBatch(project);
    if (!batch)
        return;
    int room = BatchBlockRoom;
    for (const auto* fields : {&batch->fields, &batch->identifiers}) {
        for (const LabelledText& field : *fields)
            m_header.push_back({field.label + ": " + field.text, {.room = std::exchange(room, 1)}});
    }
    room = static_cast<int>(batch->signatures.size());
    for (const BatchSignatureTexts& signature : batch->signatures) {
        const bool isSigned = !signature.time.isEmpty();
        m_header.push_back(
            {Format(isSigned ? "*%s: %s --> %s" : "*%s: %s", signature.title, signature.state, signature.time),
             {.room = std::exchange(room, 1)}});
        if (isSigned)
            m_header.push_back({signature.particulars});
    }
}

void ExportListing::ReadRows(const CProject& project, const ExportSettings& settings, ExportRows& rows)
{
    constexpr std::size_t MostValues = 10'000'000;
    constexpr std::size_t ValuesPerTime = 10; // by the memory that they take
    RowTimeText time(project);
    while (!m_isTooLong && rows.Next()) {
        const bool isAltered = rows.IsAltered();
        m_timeLines.append(isAltered ? LoadResourceText(text::RecordModified)
                                     : TimeText(rows, time, settings) + "   " + rows.EventsText());
        for (const ExportRows::Column& column : rows.Columns())
            m_values.emplace_back(isAltered ? std::nullopt : column.Mean());
        m_isTooLong = m_values.size() + m_timeLines.size() * ValuesPerTime > MostValues;
    }
    if (rows.IsCancelled())
        Cancel();
}

int ExportListing::ColumnWidth(const QPainter& painter) const
{
    const int characters = m_withUnits ? m_longestUnit + m_mostDecimals + CharactersBesideUnit : PlainColumnCharacters;
    return characters * GetCharCellSize(painter).width;
}

qint64 ExportListing::LinesPerRow() const
{
    return 1 + (std::ssize(m_columns) + m_valuesPerLine - 1) / m_valuesPerLine;
}

qint64 ExportListing::LineCount() const
{
    return std::ssize(m_header) + m_timeLines.size() * LinesPerRow();
}

ExportListing::Spacing ExportListing::SpacingOf(qint64 line, int pageLines) const
{
    constexpr double RowGap = 0.5;
    const qint64 dataLine = line - std::ssize(m_header);
    if (dataLine < 0)
        return m_header[line].spacing;
    if (dataLine % LinesPerRow() != 0)
        return {};
    // The data does not begin in the last quarter of a page, and no time stands there without its values.
    if (dataLine == 0)
        return {RowGap, pageLines / 4};
    const bool afterFullLine = m_columns.size() % m_valuesPerLine == 0;
    return {afterFullLine ? RowGap + 1 : RowGap, 2};
}

qint64 ExportListing::WalkPage(qint64 line, const QRect& frame, int lineHeight,
                               const std::function<void(qint64, int)>& place) const
{
    const int bottom = frame.top() + frame.height();
    int y = frame.top() + PageHeaderLines * lineHeight;
    for (const qint64 first = line; line < LineCount(); ++line, y += lineHeight) {
        const Spacing spacing = line == first ? Spacing() : SpacingOf(line, frame.height() / lineHeight);
        y += static_cast<int>(spacing.gap * lineHeight);
        if (y + std::max(spacing.room, 1) * lineHeight > bottom)
            break;
        place(line, y);
    }
    return line;
}

int ExportListing::Paginate(QPainter& painter, const OutputArea& first, const OutputArea& following)
{
    const auto valuesPerLine = [&](const OutputArea& area) {
        area.Select(painter);
        return std::max(area.rect.width() / ColumnWidth(painter), 1);
    };
    m_valuesPerLine = std::min(valuesPerLine(first), following.rect.isEmpty() ? INT_MAX : valuesPerLine(following));
    m_pageStarts.clear();
    qint64 line = 0;
    do {
        const OutputArea& area = m_pageStarts.empty() ? first : following;
        area.Select(painter);
        m_pageStarts.push_back(line);
        line = WalkPage(line, area.rect, GetTextHeight(painter), [](qint64, int) {});
        if (line == m_pageStarts.back() && line < LineCount())
            return 0;
    } while (line < LineCount());
    return static_cast<int>(m_pageStarts.size());
}

bool ExportListing::PrintPage(QPainter& painter, const OutputArea& area, int page)
{
    TextOutString(painter, area.rect.left(), area.rect.top(),
                  Format("%27s%s: %s%12s%s: %d", "", text::Project, m_projectName, "", text::LayoutPageTab, page + 1));
    WalkPage(m_pageStarts.at(page), area.rect, GetTextHeight(painter),
             [&](qint64 line, int y) { DrawLine(painter, line, area.rect.left(), y); });
    return true;
}

void ExportListing::DrawLine(QPainter& painter, qint64 line, int x, int y) const
{
    const qint64 dataLine = line - std::ssize(m_header);
    if (dataLine < 0)
        return TextOutString(painter, x, y, m_header[line].text);
    const qint64 row = dataLine / LinesPerRow();
    const qint64 valueLine = dataLine % LinesPerRow() - 1;
    if (valueLine < 0)
        return TextOutString(painter, x, y, m_timeLines[row]);

    const int width = ColumnWidth(painter);
    const qint64 end = std::min<qint64>((valueLine + 1) * m_valuesPerLine, std::ssize(m_columns));
    for (qint64 column = valueLine * m_valuesPerLine; column < end; ++column, x += width)
        TextOutString(painter, x, y, CellText(row, column));
}

QString ExportListing::CellText(qint64 row, qint64 column) const
{
    const ExportRows::Column& channel = m_columns[column];
    const std::optional<float> value = m_values[row * m_columns.size() + column];
    const int width = m_mostDecimals + ExportWidthBesideDecimals;
    const QString number = !value ? QString("     ****")
                           : channel.whole
                               ? Format("%1.0f", *value)
                               : FormatMeasurementValueString(*value, width, std::max(channel.decimals, LeastDecimals),
                                                              ValueFormat::DecimalColumn);
    return Format("%3d %s%s", channel.number, number.leftJustified(width), m_withUnits ? channel.unit : QString());
}
