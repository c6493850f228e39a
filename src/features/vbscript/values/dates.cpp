#include "features/vbscript/values/dates.h"

#include "common/time/clock.h"
#include "features/vbscript/values/errors.h"
#include "features/vbscript/values/locale.h"

#include <QRegularExpression>

#include <cmath>

namespace vbs {

namespace {

constexpr double DayBeforeFirst = -657435;
constexpr double DayAfterLast = 2958466;
constexpr int FirstYear = 100;
constexpr int LastYear = 9999;
constexpr int LongestMonth = 31;
constexpr int HalfDay = 12;
constexpr double MillisecondsPerDay = 1000.0 * SecondsPerDay;

int MonthOfName(const QString& word)
{
    for (const QLocale& names : {CurrentLocale().names, QLocale::c()}) {
        for (int month = 1; month <= MonthsPerYear; ++month) {
            if (word.size() >= 3 && names.monthName(month).startsWith(word, Qt::CaseInsensitive))
                return month;
        }
    }
    return 0;
}

QDate FirstValid(std::initializer_list<std::array<int, 3>> candidates)
{
    for (const auto& [year, month, day] : candidates) {
        if (const QDate date(WidenYear(year), month, day); date.isValid() && year <= LastYear)
            return date;
    }
    return {};
}

QDate DateOfNumbers(const QList<int>& n, int namedMonth, DateOrder order)
{
    const int thisYear = SplitTimeValue(GetLocalTimeSeconds()).year;
    if (namedMonth != 0 && n.size() == 1)
        return FirstValid({{thisYear, namedMonth, n[0]}, {n[0], namedMonth, 1}});
    if (namedMonth != 0)
        return n.size() == 2 ? FirstValid({{n[1], namedMonth, n[0]}, {n[0], namedMonth, n[1]}}) : QDate();
    const int day = order == DateOrder::DayMonthYear ? 0 : 1;
    const int month = 1 - day;
    if (n.size() == 2)
        return FirstValid(
            {{thisYear, n[month], n[day]}, {thisYear, n[day], n[month]}, {n[1], n[0], 1}, {n[0], n[1], 1}});
    if (n.size() != 3)
        return {};
    if (n[0] > LongestMonth || (order == DateOrder::YearMonthDay && n[2] <= LongestMonth))
        return FirstValid({{n[0], n[1], n[2]}});
    return FirstValid({{n[2], n[month], n[day]}, {n[2], n[day], n[month]}});
}

QDate ParseDay(const QString& text, DateOrder order)
{
    static const QRegularExpression separators("[\\s,./-]+");
    QList<int> numbers;
    int namedMonth = 0;
    for (const QString& word : text.split(separators, Qt::SkipEmptyParts)) {
        bool isNumber = false;
        const int number = word.toInt(&isNumber);
        if (isNumber)
            numbers += number;
        else if (namedMonth != 0 || (namedMonth = MonthOfName(word)) == 0)
            return {};
    }
    return DateOfNumbers(numbers, namedMonth, order);
}

} // namespace

double CheckedDate(double days)
{
    if (!(days > DayBeforeFirst && days < DayAfterLast))
        Raise(Fault::Overflow);
    return days;
}

QDate DayZero()
{
    return {1899, 12, 30};
}

int WidenYear(int year)
{
    constexpr int FirstOfLastCentury = 30;
    return year < 0 || year >= FirstYear ? year : year + (year < FirstOfLastCentury ? 2000 : 1900);
}

QDateTime SplitDate(double days, bool withMilliseconds)
{
    const double whole = std::trunc(CheckedDate(days));
    const double fraction = std::abs(days - whole);
    const QDateTime midnight(DayZero().addDays(static_cast<qint64>(whole)), QTime(0, 0), Qt::UTC);
    return withMilliseconds ? midnight.addMSecs(std::llround(fraction * MillisecondsPerDay))
                            : midnight.addSecs(std::llround(fraction * SecondsPerDay));
}

double JoinDate(QDate date, QTime time)
{
    if (!date.isValid() || date.year() < FirstYear || date.year() > LastYear)
        Raise(Fault::InvalidArgument);
    const auto days = static_cast<double>(DayZero().daysTo(date));
    const double fraction = time.msecsSinceStartOfDay() / MillisecondsPerDay;
    return days < 0 ? days - fraction : days + fraction;
}

double JoinDate(const QDateTime& time)
{
    return JoinDate(time.date(), time.time());
}

QString ShortDateText(QDate date)
{
    const LocaleSettings& settings = CurrentLocale().settings;
    const char* pattern = settings.dateOrder == DateOrder::MonthDayYear   ? "M/d/yyyy"
                          : settings.dateOrder == DateOrder::YearMonthDay ? "yyyy/MM/dd"
                                                                          : "dd/MM/yyyy";
    return date.toString(pattern).replace('/', settings.dateSeparator);
}

QString LongTimeText(QTime time)
{
    const Locale& locale = CurrentLocale();
    return time.toString(locale.twelveHours ? "h:mm:ss AP" : "HH:mm:ss").replace(':', locale.settings.timeSeparator);
}

QString DateText(double days)
{
    const QDateTime time = SplitDate(days);
    if (time.date() == DayZero())
        return LongTimeText(time.time());
    const QString date = ShortDateText(time.date());
    return time.time() == QTime(0, 0) ? date : date + ' ' + LongTimeText(time.time());
}

std::optional<double> ParseDate(const QString& text, bool monthFirst)
{
    static const QRegularExpression clock(R"((?<!\d)(\d\d?)(?::(\d\d?)(?::(\d\d?))?|(?=\s*[ap]m\b))\s*(?:([ap])m?\b)?)",
                                          QRegularExpression::CaseInsensitiveOption);
    QString rest = text;
    QTime time(0, 0);
    const QRegularExpressionMatch match = clock.match(text);
    if (match.hasMatch()) {
        int hour = match.captured(1).toInt();
        if (const QString half = match.captured(4).toLower(); !half.isEmpty() && hour <= HalfDay)
            hour = hour % HalfDay + (half == "p" ? HalfDay : 0);
        time = QTime(hour, match.captured(2).toInt(), match.captured(3).toInt());
        rest.replace(match.capturedStart(), match.capturedLength(), ' ');
    }
    const QDate date = match.hasMatch() && rest.trimmed().isEmpty()
                           ? DayZero()
                           : ParseDay(rest, monthFirst ? DateOrder::MonthDayYear : CurrentLocale().settings.dateOrder);
    if (!date.isValid() || !time.isValid() || date.year() < FirstYear)
        return std::nullopt;
    return JoinDate(date, time);
}

} // namespace vbs
