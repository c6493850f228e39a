#include "features/import/ascii_lines.h"

#include "common/numbers/number_reader.h"
#include "common/strings/characters.h"
#include "engine/project/import/text_lines.h"

#include <QDate>

#include <algorithm>
#include <cctype>
#include <numeric>
#include <utility>

namespace {

constexpr int FirstYearOfLastCentury = 80;

QByteArrayView Skip(QByteArrayView text, qsizetype count)
{
    return text.sliced(std::clamp<qsizetype>(count, 0, text.size()));
}

int WidthOf(TimeFieldKind kind)
{
    return kind == TimeFieldKind::Unused ? 0 : kind == TimeFieldKind::Year4 ? 4 : 2;
}

void SetTimeField(TimeFields& time, TimeFieldKind kind, int value)
{
    using enum TimeFieldKind;
    if (kind == Second)
        time.second = value;
    else if (kind == Minute)
        time.minute = value;
    else if (kind == Hour)
        time.hour = value;
    else if (kind == Day)
        time.day = value;
    else if (kind == Month)
        time.month = value;
    else if (kind == Year2)
        time.year = value + (value < FirstYearOfLastCentury ? 2000 : 1900);
    else if (kind == Year4)
        time.year = value;
}

qsizetype CountDigits(QByteArrayView text)
{
    return std::ranges::find_if_not(text, [](char each) { return IsAsciiDigit(each); }) - text.begin();
}

/// One that is shorter than its width ends early: "9:05" is five past nine. False when something else stands there.
bool TakeTimeField(QByteArrayView& line, TimeFieldKind kind, int skip, TimeFields& time, bool& found)
{
    const qsizetype width = WidthOf(kind);
    qsizetype blanks = 0;
    while (blanks < std::min(width, line.size()) && line[blanks] == ' ')
        ++blanks;
    const qsizetype digits = CountDigits(line.sliced(blanks));
    qsizetype used = std::min(digits, width - blanks);
    if (used == 0) {
        line = Skip(line, width);
        return blanks == width;
    }
    if (kind == TimeFieldKind::Year2 && digits == WidthOf(TimeFieldKind::Year4) && skip > 0) {
        kind = TimeFieldKind::Year4;
        used = digits;
    }
    // Where a separator should be, the time is written in another way.
    if (skip == 1 && digits > used)
        return false;
    SetTimeField(time, kind, line.sliced(blanks, used).toInt());
    line = line.sliced(blanks + used);
    found = true;
    return true;
}

/// Also one that does not end a line, or is narrow. 0 when none comes next.
qsizetype BlankSize(QByteArrayView text)
{
    for (const QByteArrayView blank : {" ", "\xA0", "\xC2\xA0", "\xE2\x80\xAF", "\xE2\x80\x89"}) {
        if (text.startsWith(blank))
            return blank.size();
    }
    return 0;
}

/// "PM", "p.m." and the like. Nothing for another word.
std::optional<bool> TakeHalfOfDay(QByteArrayView& line)
{
    QByteArrayView rest = line.sliced(BlankSize(line));
    const char half = rest.isEmpty() ? '\0' : static_cast<char>(std::tolower(rest.front()));
    if (half != 'a' && half != 'p')
        return std::nullopt;
    rest = rest.sliced(1);
    const bool hasPoints = rest.startsWith('.');
    rest = rest.sliced(hasPoints);
    rest = rest.sliced(hasPoints ? BlankSize(rest) : 0);
    if (!rest.startsWith('m') && !rest.startsWith('M'))
        return std::nullopt;
    rest = rest.sliced(1);
    rest = rest.sliced(hasPoints && rest.startsWith('.'));
    if (!rest.isEmpty() && IsAsciiLetterOrDigit(rest.front()))
        return std::nullopt;
    line = rest;
    return half == 'p';
}

/// "Z" or "+01:00", up to the delimiter.
void SkipTimeZone(QByteArrayView& line, char delimiter)
{
    qsizetype size = line.startsWith('Z');
    if (line.startsWith('+') || line.startsWith('-')) {
        const qsizetype hours = CountDigits(line.sliced(1));
        const bool hasColon = hours == 2 && line.sliced(3).startsWith(':');
        size = hasColon ? 4 + CountDigits(line.sliced(4)) : 1 + hours;
        if (size != 5 + hasColon)
            return;
    }
    const QByteArrayView rest = line.sliced(size);
    if (rest.isEmpty() || rest.startsWith(delimiter) || rest.startsWith('"') || rest.startsWith(' '))
        line = rest;
}

/// Takes the fraction of the seconds, the half of the day and the zone. Returns how many characters that were.
/// `hasCommaFractions` tells whether a line before had a fraction behind a comma.
qsizetype TakeRestOfClock(QByteArrayView& line, char delimiter, bool hasSeconds, TimeFields& time,
                          bool& hasCommaFractions)
{
    constexpr int Noon = 12;
    const qsizetype length = line.size();
    time.fraction = 0;
    if (hasSeconds && !line.startsWith(delimiter) && (line.startsWith('.') || line.startsWith(','))) {
        const qsizetype digits = CountDigits(line.sliced(1));
        const QByteArrayView behind = line.sliced(1 + digits);
        const bool hasComma = line.startsWith(',');
        // In "10:00:01,21.5" the value begins here, and in "10:00:01,21" too, unless that is a line that was cut off.
        const bool isValue =
            hasComma &&
            (behind.isEmpty() ? !hasCommaFractions : behind.startsWith('.') && CountDigits(behind.sliced(1)) > 0);
        if (digits > 0 && !isValue) {
            hasCommaFractions |= hasComma;
            time.fraction = ("0." + line.sliced(1, digits).toByteArray()).toDouble();
            line = line.sliced(1 + digits);
        }
    }
    if (time.hour <= Noon) {
        if (const std::optional<bool> isAfternoon = TakeHalfOfDay(line))
            time.hour = time.hour % Noon + (*isAfternoon ? Noon : 0);
    }
    if (hasSeconds)
        SkipTimeZone(line, delimiter);
    return length - line.size();
}

/// How many characters stand before the values. The skip may or may not have counted what was `taken` with the time,
/// and a wrong one must not cut the first value.
qsizetype FindValues(QByteArrayView line, qsizetype skip, qsizetype taken, char delimiter)
{
    for (const qsizetype count : {skip - taken, skip}) {
        if (count > 0 && count <= line.size() && (line[count - 1] == delimiter || line[count - 1] == ' '))
            return count;
    }
    if (skip == 0)
        return 0;
    const auto isOfNumber = [delimiter](char each) { return IsAsciiDigit(each) || each == '.' || each == delimiter; };
    const bool cuts = skip >= line.size() || (IsAsciiDigit(line[skip - 1]) && isOfNumber(line[skip]));
    return taken == 0 && !cuts ? skip : 1;
}

/// Behind the quotes with which the field may begin.
const char* EndOfQuotes(const char* start, const char* end)
{
    const char* at = std::find_if_not(start, end, [](char each) { return each == ' '; });
    if (at == end || *at != '"')
        return start;
    for (++at; (at = std::find(at, end, '"')) != end; ++at) {
        if (++at == end || *at != '"')
            return at;
    }
    return start;
}

} // namespace

void SplitFields(QByteArrayView text, char delimiter, std::vector<QByteArrayView>& fields)
{
    const auto next = [&](const char* at) {
        return delimiter == ' ' ? std::find_if_not(at, text.end(), [](char each) { return each == ' '; }) : at;
    };
    fields.clear();
    for (const char* start = next(text.begin());;) {
        const char* const end = std::find(EndOfQuotes(start, text.end()), text.end(), delimiter);
        fields.emplace_back(start, end);
        if (end == text.end())
            return;
        start = next(end + 1);
    }
}

bool IsQuotedField(QByteArrayView field)
{
    field = field.trimmed();
    return field.size() > 1 && field.front() == '"' && field.back() == '"';
}

QByteArrayView WithoutReturn(QByteArrayView line)
{
    return line.endsWith('\r') ? line.chopped(1) : line;
}

bool IsOnCalendar(const TimeFields& time)
{
    const int seconds = time.hour * SecondsPerHour + time.minute * SecondsPerMinute + time.second;
    return QDate::isValid(time.year, time.month, time.day) && time.minute < SecondsPerMinute &&
           time.second <= SecondsPerMinute && seconds <= SecondsPerDay && MakeTimeValue(time) != InvalidTimeValue;
}

AsciiLineParser::AsciiLineParser(const AsciiImportSettings& settings) : m_settings(settings)
{
    for (int field = 0; field < AsciiImportSettings::TimeFieldCount; ++field) {
        if (WidthOf(settings.fieldKinds[field]) > 0)
            m_lastTimeField = field;
        m_hasDate |= settings.fieldKinds[field] == TimeFieldKind::Day;
    }
}

AsciiLineParser::Result AsciiLineParser::Parse(QByteArrayView line)
{
    line = WithoutReturn(line);
    // A power cut leaves them in the file.
    line = line.sliced(std::ranges::find_if(line, [](char each) { return each != '\0'; }) - line.begin());
    const bool hasStartChar = m_settings.startChar != 0;
    if ((hasStartChar || m_settings.useDateTime) && line.trimmed().isEmpty())
        return Result::NoScan;
    line = Skip(line, m_settings.lineSkip);
    if (hasStartChar) {
        const qsizetype start = line.indexOf(static_cast<char>(m_settings.startChar));
        if (start < 0)
            return Result::NoStartChar;
        line = line.sliced(start + 1);
    }
    m_isNoSuchTime = false;
    if (m_settings.useDateTime && !TakeTime(line))
        return m_isNoSuchTime ? Result::NoSuchTime : Result::NoScan;
    const char delimiter = static_cast<char>(m_settings.delimiter);
    SplitFields(line, delimiter, m_fields);
    const qsizetype values = std::ssize(m_fields) - m_fields.back().isEmpty();
    if (m_settings.beginsWithBlankColumn && values < m_settings.columns && delimiter == ' ' && line.startsWith(' '))
        m_fields.insert(m_fields.begin(), QByteArrayView());
    return Result::Fields;
}

bool AsciiLineParser::TakeTime(QByteArrayView& line)
{
    const char delimiter = static_cast<char>(m_settings.delimiter);
    TimeFields time = m_time;
    bool found = false;
    bool isQuoted = false;
    qsizetype taken = 0;
    char separator = 0;       // in front of the field
    char formerSeparator = 0; // in front of the one before
    for (int field = 0; field <= m_lastTimeField; ++field) {
        const TimeFieldKind kind = m_settings.fieldKinds[field];
        const bool isSecond = kind == TimeFieldKind::Second;
        if (isSecond && separator == delimiter && formerSeparator != delimiter &&
            m_settings.fieldKinds[field - 1] == TimeFieldKind::Minute) {
            // In "15:00;21.5" the values begin here.
            time.second = 0;
            time.fraction = 0;
            return field == m_lastTimeField && Accept(time);
        }
        taken = 0;
        if (kind != TimeFieldKind::Unused) {
            // Quotes that the settings do not skip.
            if (line.startsWith('"')) {
                line = line.sliced(1);
                isQuoted = true;
            }
            if (!TakeTimeField(line, kind, m_settings.fieldSkips[field], time, found))
                return false;
            if (isSecond || kind == TimeFieldKind::Minute)
                taken = TakeRestOfClock(line, delimiter, isSecond, time, m_hasCommaFractions);
            if (isQuoted && line.startsWith('"')) {
                line = line.sliced(1);
                isQuoted = false;
            }
        }
        if (field == m_lastTimeField)
            break;
        const qsizetype counted = m_settings.fieldSkips[field];
        const qsizetype skip = std::max(counted - taken, std::min<qsizetype>(counted, 1));
        if (line.size() < skip)
            return false;
        formerSeparator = std::exchange(separator, skip > 0 ? line[skip - 1] : '\0');
        line = line.sliced(skip);
    }
    const auto skips = std::span(m_settings.fieldSkips).subspan(std::max(m_lastTimeField, 0));
    const qsizetype skip = FindValues(line, std::accumulate(skips.begin(), skips.end(), qsizetype{}), taken, delimiter);
    if (skip > line.size() || (m_lastTimeField >= 0 && !(found && Accept(time))))
        return false;
    line = line.sliced(skip);
    return true;
}

bool AsciiLineParser::Accept(const TimeFields& time)
{
    m_isNoSuchTime = !IsOnCalendar(time);
    if (m_isNoSuchTime)
        return false;
    constexpr double HalfDay = SecondsPerDay / 2.0;
    if (!m_hasDate && MakeTimeValue(time) < MakeTimeValue(m_time) - HalfDay)
        m_passedDays += SecondsPerDay;
    m_time = time;
    return true;
}

void ShownDecimals::Add(QByteArrayView cell)
{
    const std::optional<TextNumber> number = ReadCellNumber(cell, DecimalCharacter::Point);
    if (!number)
        return;
    m_hasNumber = true;
    m_hasPoint |= number->shown == DecimalCharacter::Point;
    m_hasComma |= number->shown == DecimalCharacter::Comma;
    const QByteArrayView written = cell.first(number->end);
    m_mayHavePoint |= m_hasPoint || written.contains('.');
    m_mayHaveComma |= m_hasComma || written.contains(',');
    m_hasWholeNumber |= number->value != 0 && !written.contains('.') && !written.contains(',');
    constexpr qsizetype GroupSize = 3;
    const char* const digits = std::ranges::find_if(cell, [](char each) { return IsAsciiDigit(each); });
    m_hasPlainThousands |= CountDigits({digits, cell.end()}) > GroupSize;
}

DecimalChar ShownDecimals::Choose(DecimalChar usual) const
{
    if (m_hasPoint == m_hasComma)
        return usual;
    return m_hasPoint ? DecimalChar::Point : DecimalChar::Comma;
}
