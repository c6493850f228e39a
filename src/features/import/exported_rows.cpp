#include "features/import/exported_rows.h"

#include "common/strings/characters.h"
#include "common/time/calendar.h"
#include "engine/project/import/text_lines.h"

#include <algorithm>

namespace {

using Index = ExportedRows::Index;
using Cells = std::span<const QByteArrayView>;

constexpr QByteArrayView Separators = "\t;,";
constexpr qsizetype DecimalsOfSeconds = 9;
constexpr std::size_t DateParts = 3;
constexpr std::size_t ClockParts = 3;

struct Part {
    int value = 0;
    int digits = 0;
};

using Parts = std::vector<Part>;

/// The numbers of a time, with any one character between them. Empty for another text.
Parts PartsOf(QByteArrayView cell)
{
    constexpr int MostDigits = 9;
    Parts parts;
    cell = cell.trimmed();
    if (IsQuotedField(cell))
        cell = cell.sliced(1, cell.size() - 2).trimmed();
    for (const char* at = cell.begin(); at != cell.end();) {
        Part part;
        for (; at != cell.end() && IsAsciiDigit(*at) && part.digits < MostDigits; ++at, ++part.digits)
            part.value = part.value * 10 + (*at - '0');
        if (part.digits == 0 || (at != cell.end() && IsAsciiLetterOrDigit(*at)))
            return {};
        parts.push_back(part);
        if (at != cell.end() && ++at == cell.end())
            return {};
    }
    return parts;
}

bool BeginsWithDate(const Parts& parts)
{
    constexpr int YearDigits = 4;
    return parts.size() >= DateParts && (parts[0].digits == YearDigits || parts[2].digits == YearDigits);
}

/// With or without a fraction.
bool IsClock(const Parts& parts, std::size_t first = 0)
{
    return parts.size() >= first + ClockParts && parts.size() <= first + ClockParts + 1 &&
           std::ranges::all_of(std::span(parts).subspan(first, ClockParts),
                               [](const Part& part) { return part.digits == 2; });
}

/// Nothing when only the writer knows it.
std::optional<DateOrder> OrderOf(const Parts& date)
{
    if (date[0].digits > 2)
        return DateOrder::YearMonthDay;
    if (date[0].value > MonthsPerYear)
        return DateOrder::DayMonthYear;
    return date[1].value > MonthsPerYear ? std::optional(DateOrder::MonthDayYear) : std::nullopt;
}

/// The program writes dates as its user does. Those of others are as the settings say.
DateOrder UsualOrder(QByteArrayView cell, const AsciiImportSettings& settings)
{
    const LocaleSettings& locale = TheLocaleSettings();
    if (cell.contains(locale.dateSeparator) && locale.dateOrder != DateOrder::YearMonthDay)
        return locale.dateOrder;
    const auto& kinds = settings.fieldKinds;
    const bool isMonthFirst =
        std::ranges::find(kinds, TimeFieldKind::Month) < std::ranges::find(kinds, TimeFieldKind::Day);
    return isMonthFirst ? DateOrder::MonthDayYear : DateOrder::DayMonthYear;
}

double FractionOf(const Part& part)
{
    double fraction = part.value;
    for (int digit = 0; digit < part.digits; ++digit)
        fraction /= 10;
    return fraction;
}

bool IsNumber(QByteArrayView cell)
{
    return ParseImportValue(cell, cell.contains(',')).IsValid();
}

bool IsSeconds(const Parts& parts, QByteArrayView cell)
{
    return parts.size() == 2 && parts[1].digits == DecimalsOfSeconds && (cell.contains('.') || cell.contains(','));
}

/// Seconds are the one index without quotes, and have a point or a comma in them.
qsizetype EndOfFirstCell(QByteArrayView line)
{
    if (line.startsWith('"'))
        return line.indexOf('"', 1) + 1;
    const auto isDigit = [](char each) { return IsAsciiDigit(each); };
    const qsizetype point = std::ranges::find_if_not(line, isDigit) - line.begin();
    return point > 0 ? point + 1 + DecimalsOfSeconds : 0;
}

std::optional<ExportedRows> RecogniseIndex(Cells cells)
{
    const Parts first = PartsOf(cells[0]);
    const bool isQuoted = IsQuotedField(cells[0]);
    ExportedRows rows;
    if (IsSeconds(first, cells[0])) {
        // Of a table of such numbers, the first is a value like the others.
        rows.index = Index::Seconds;
        return isQuoted || !IsSeconds(PartsOf(cells[1]), cells[1]) ? std::optional(rows) : std::nullopt;
    }
    if (!isQuoted)
        return std::nullopt;
    if (BeginsWithDate(first)) {
        if (IsClock(first, DateParts))
            return rows;
        rows.timeCells = 2;
        const bool hasClock = first.size() == DateParts && IsQuotedField(cells[1]) && IsClock(PartsOf(cells[1]));
        return hasClock ? std::optional(rows) : std::nullopt;
    }
    rows.index = Index::Time;
    const bool isTime =
        IsClock(first) && (cells[0].contains(':') || cells[0].contains(TheLocaleSettings().timeSeparator));
    return isTime ? std::optional(rows) : std::nullopt;
}

/// Of a row with a time, whose cells it gives.
std::optional<ExportedRows> RecogniseTime(QByteArrayView line, std::vector<QByteArrayView>& cells)
{
    const qsizetype end = EndOfFirstCell(line);
    if (end <= 1 || end >= line.size() || !Separators.contains(line[end]))
        return std::nullopt;
    SplitFields(line, line[end], cells);
    std::optional<ExportedRows> rows = RecogniseIndex(cells);
    if (!rows || std::ssize(cells) <= rows->timeCells)
        return std::nullopt;
    rows->separator = line[end];
    const QByteArrayView next = cells[rows->timeCells];
    rows->hasEvents = IsQuotedField(next) && !IsNumber(next);
    return rows;
}

/// The program writes no number in quotes.
bool HasPlainValues(const ExportedRows& rows, Cells cells)
{
    return std::ssize(cells) > rows.LeadingCells() && !IsQuotedField(cells.back()) &&
           !IsQuotedField(cells[rows.LeadingCells()]);
}

/// The lines before the rows, by which those without a time are known.
class Headings {
public:
    explicit Headings(const AsciiImportSettings& settings)
        : m_separator(static_cast<char>(settings.delimiter)), m_anyWillDo(!settings.useDateTime)
    {
    }

    /// False when the line is none.
    bool Take(QByteArrayView line)
    {
        const bool isIndented = !line.isEmpty() && Separators.contains(line.front());
        const qsizetype end = isIndented ? 0 : EndOfFirstCell(line);
        if (!isIndented && !line.startsWith('"'))
            return false;
        const char separator = end < line.size() ? line[end] : m_separator;
        SplitFields(line, separator, m_cells);
        const auto cells = Cells(m_cells).subspan(isIndented);
        if (cells.empty() || !std::ranges::all_of(cells, IsQuotedField))
            return false;
        m_separator = separator;
        // Only the program's own line of channel numbers begins like this.
        m_isOwn |= isIndented && PartsOf(cells.back()).size() == 1;
        m_found = true;
        m_names.resize(std::max(m_names.size(), m_cells.size()));
        for (std::size_t cell = 0; cell < m_cells.size(); ++cell)
            m_names[cell] = m_names[cell] || m_cells[cell].size() > EmptyCellSize;
        return true;
    }

    /// The program names no column of events.
    bool HasName(int column) const { return column < std::ssize(m_names) && m_names[column]; }

    std::optional<ExportedRows> RecogniseRow(QByteArrayView line, bool isHeader)
    {
        if (!m_isOwn && !(m_found && m_anyWillDo && !isHeader))
            return std::nullopt;
        SplitFields(line, m_separator, m_cells);
        const bool hasEvents = m_cells.size() > 2 && m_cells[0].isEmpty() && IsQuotedField(m_cells[1]);
        const ExportedRows rows{
            .index = Index::None, .timeCells = hasEvents, .separator = m_separator, .hasEvents = hasEvents};
        const bool hasNumber = std::ranges::any_of(Cells(m_cells).subspan(rows.LeadingCells()), IsNumber);
        return hasNumber ? std::optional(rows) : std::nullopt;
    }

private:
    static constexpr qsizetype EmptyCellSize = 2;

    char m_separator;
    const bool m_anyWillDo;
    bool m_found = false;
    bool m_isOwn = false;
    std::vector<QByteArrayView> m_cells;
    std::vector<bool> m_names;
};

/// Learns from the rows behind the first one what that cannot tell. False when they are another program's.
bool ExamineRows(TextLines& lines, ExportedRows& rows, std::optional<DateOrder> order, DateOrder usualOrder)
{
    constexpr int ExaminedLines = 1000;
    std::vector<QByteArrayView> cells;
    for (int count = 0; count < ExaminedLines && (!order || rows.hasEvents); ++count) {
        const std::optional<QByteArrayView> line = lines.Next();
        if (!line)
            break;
        SplitFields(WithoutReturn(*line), rows.separator, cells);
        if (std::ssize(cells) <= rows.LeadingCells())
            continue;
        // What stood there in the first row was a value that is missing.
        if (rows.hasEvents && !IsQuotedField(cells[rows.timeCells]))
            return false;
        if (const Parts time = PartsOf(cells[0]); !order && time.size() >= DateParts)
            order = OrderOf(time);
    }
    rows.dateOrder = order.value_or(usualOrder);
    return true;
}

TimeFields FieldsOf(const Parts& parts, const ExportedRows& rows)
{
    TimeFields time;
    std::size_t next = 0;
    if (rows.index == Index::DateTime) {
        const bool yearFirst = rows.dateOrder == DateOrder::YearMonthDay;
        const bool monthFirst = rows.dateOrder == DateOrder::MonthDayYear;
        time.year = parts[yearFirst ? 0 : 2].value;
        time.month = parts[monthFirst ? 0 : 1].value;
        time.day = parts[yearFirst ? 2 : monthFirst ? 1 : 0].value;
        next = DateParts;
    }
    time.hour = parts[next].value;
    time.minute = parts[next + 1].value;
    time.second = parts[next + 2].value;
    if (next + ClockParts < parts.size())
        time.fraction = FractionOf(parts[next + ClockParts]);
    return time;
}

} // namespace

std::optional<ExportedRows> FindExportedRows(TextLines& lines, const AsciiImportSettings& settings,
                                             std::int64_t headerEnd)
{
    if (settings.startChar != 0 || settings.lineSkip > 1)
        return std::nullopt;
    AsciiLineParser others(settings);
    Headings headings(settings);
    std::vector<QByteArrayView> cells;
    bool hasEventList = false;
    for (std::int64_t position = lines.Position();; position = lines.Position()) {
        const std::optional<QByteArrayView> next = lines.Next();
        if (!next)
            return std::nullopt;
        const QByteArrayView line = WithoutReturn(*next);
        hasEventList |= line == "[Events:]";
        if (std::optional<ExportedRows> rows = RecogniseTime(line, cells)) {
            if (!HasPlainValues(*rows, cells) || (rows->hasEvents && headings.HasName(rows->timeCells)))
                return std::nullopt;
            rows->position = position;
            const DateOrder usualOrder = UsualOrder(cells[0], settings);
            const std::optional<DateOrder> order =
                rows->index == Index::DateTime ? OrderOf(PartsOf(cells[0])) : std::optional(usualOrder);
            return ExamineRows(lines, *rows, order, usualOrder) ? rows : std::nullopt;
        }
        if (headings.Take(line))
            continue;
        const bool isHeader = position < headerEnd;
        if (std::optional<ExportedRows> rows = headings.RecogniseRow(line, isHeader)) {
            rows->position = position;
            return rows;
        }
        if (!isHeader && !hasEventList && others.Parse(line) == ImportLineParser::Result::Fields &&
            std::ranges::any_of(others.Fields(), IsNumber))
            return std::nullopt;
    }
}

ImportLineParser::Result ExportedRowParser::Parse(QByteArrayView line)
{
    constexpr double HalfDay = SecondsPerDay / 2.0;
    SplitFields(WithoutReturn(line), m_rows.separator, m_cells);
    if (std::ssize(m_cells) <= m_rows.LeadingCells())
        return Result::NoScan;
    m_fields.assign(m_cells.begin() + m_rows.LeadingCells(), m_cells.end());
    if (m_rows.index == Index::None)
        return Result::Fields;

    Parts parts = PartsOf(m_cells[0]);
    if (m_rows.index == Index::Seconds) {
        if (parts.size() != 2)
            return Result::NoScan;
        m_time = m_start + parts[0].value + FractionOf(parts[1]);
        return Result::Fields;
    }
    if (m_rows.timeCells > 1)
        std::ranges::copy(PartsOf(m_cells[1]), std::back_inserter(parts));
    if (!IsClock(parts, m_rows.index == Index::DateTime ? DateParts : 0))
        return Result::NoScan;
    const TimeFields fields = FieldsOf(parts, m_rows);
    if (!IsOnCalendar(fields))
        return Result::NoScan;
    TimeValue time = MakeTimeValue(fields);
    if (m_rows.index == Index::Time) {
        if (time + m_passedDays < m_time - HalfDay)
            m_passedDays += SecondsPerDay;
        time += m_passedDays;
    }
    m_time = time;
    return Result::Fields;
}
