#include "common/time/time_text.h"

#include "common/format.h"
#include "common/numbers/numeric.h"
#include "common/strings/characters.h"
#include "common/strings/string_lists.h"
#include "common/time/clock.h"
#include "common/time/locale_settings.h"
#include "common/time/texts.h"

#include <algorithm>
#include <atomic>

namespace {

constexpr int SecondsLayoutLength = 15;

std::atomic<bool> monthNamesEnabled = false;

QStringList& MonthNames()
{
    static QStringList names;
    return names;
}

QString DateText(const TimeFields& fields, MonthStyle months)
{
    const QString month = GetMonthText(fields.month, months);
    const char separator = TheLocaleSettings().dateSeparator;
    switch (TheLocaleSettings().dateOrder) {
    case DateOrder::MonthDayYear:
        return Format("%s%c%02d%c%04d", month, separator, fields.day, separator, fields.year);
    case DateOrder::DayMonthYear:
        return Format("%02d%c%s%c%04d", fields.day, separator, month, separator, fields.year);
    case DateOrder::YearMonthDay:
        return Format("%04d%c%s%c%02d", fields.year, separator, month, separator, fields.day);
    }
    return {};
}

QString MonthYearText(const TimeFields& fields, MonthStyle months)
{
    const QString month = GetMonthText(fields.month, months);
    const char separator = TheLocaleSettings().dateSeparator;
    if (TheLocaleSettings().dateOrder == DateOrder::YearMonthDay)
        return Format("%04d%c%s", fields.year, separator, month);
    return Format("%s%c%04d", month, separator, fields.year);
}

QString ClockText(const TimeFields& fields)
{
    const char separator = TheLocaleSettings().timeSeparator;
    return Format(" %02d%c%02d%c%02d", fields.hour, separator, fields.minute, separator, fields.second);
}

/// Reads a field of fixed width and the separator behind it. The number must take at least two characters.
bool TakeField(QStringView& text, int width, int& field)
{
    const QStringView characters = text.left(width);
    text = text.mid(width + 1);

    qsizetype used = 0;
    while (used < characters.size() && characters[used] == ' ')
        ++used;
    const qsizetype firstDigit = used;
    for (field = 0; used < characters.size() && IsAsciiDigit(characters[used].unicode()); ++used)
        field = field * 10 + characters[used].digitValue();
    return used >= 2 && used > firstDigit;
}

bool TakeDate(QStringView& text, DateOrder order, TimeFields& fields)
{
    constexpr int YearWidthIndex = 8;
    const int yearWidth = text.size() > YearWidthIndex && IsAsciiDigit(text[YearWidthIndex].unicode()) ? 4 : 2;
    const auto day = [&] { return TakeField(text, 2, fields.day); };
    const auto month = [&] { return TakeField(text, 2, fields.month); };
    const auto year = [&] { return TakeField(text, yearWidth, fields.year); };
    switch (order) {
    case DateOrder::MonthDayYear:
        return month() && day() && year();
    case DateOrder::DayMonthYear:
        return day() && month() && year();
    case DateOrder::YearMonthDay:
        return year() && month() && day();
    }
    return false;
}

bool IsPlausible(const TimeFields& fields)
{
    return fields.year <= 2099 && fields.month >= 1 && fields.month <= MonthsPerYear && fields.day >= 1 &&
           fields.day <= 31 && fields.hour <= 23 && fields.minute <= 59 && fields.second <= 59;
}

} // namespace

/// A double holds 0.001 s of a present-day time only to 2e-7, so it is rounded to microseconds before it is cut.
int MillisecondsOf(double fraction)
{
    constexpr int Thousand = 1000;
    return std::clamp(TruncateToInt(std::round(fraction * 1e6)) / Thousand, 0, Thousand - 1);
}

QString FormatDateTime(TimeValue value, TimeLayout layout, MonthStyle months, TimeBase base)
{
    return FormatTimeFields(SplitTimeValue(value, base), layout,
                            base == TimeBase::ZeroBased ? MonthStyle::Number : months);
}

QString FormatTimeFields(const TimeFields& fields, TimeLayout layout, MonthStyle months)
{
    switch (layout) {
    case TimeLayout::Seconds:
        return Format("%12.9lf", MakeTimeValue(fields)).left(SecondsLayoutLength);
    case TimeLayout::MonthYear:
        return MonthYearText(fields, months);
    case TimeLayout::Date:
        return DateText(fields, months);
    case TimeLayout::Time:
        return ClockText(fields);
    case TimeLayout::Milliseconds:
        return DateText(fields, months) + ClockText(fields) + Format(".%03d", MillisecondsOf(fields.fraction));
    default:
        return DateText(fields, months) + ClockText(fields);
    }
}

QString GetMonthText(int month, MonthStyle style)
{
    if (style != MonthStyle::Number) {
        if (month < 1 || month > MonthsPerYear)
            return {};
        if ((style == MonthStyle::Name || monthNamesEnabled) && month <= MonthNames().size())
            return MonthNames().at(month - 1);
    }
    return Format("%02d", month);
}

void LoadMonthNames()
{
    MonthNames() = SplitString(LoadResourceText(text::MonthNames), ';');
    monthNamesEnabled = false;
}

void SetMonthNamesEnabled(bool enabled)
{
    monthNamesEnabled = enabled;
}

bool MonthNamesEnabled()
{
    return monthNamesEnabled;
}

std::optional<TimeFields> ParseDateTimeFields(QStringView text, DateParseOptions options)
{
    TimeFields fields;
    const DateOrder order = options.dayMonthYear ? DateOrder::DayMonthYear : TheLocaleSettings().dateOrder;
    if (!TakeDate(text, order, fields) || !TakeField(text, 2, fields.hour) || !TakeField(text, 2, fields.minute) ||
        !TakeField(text, 2, fields.second))
        return std::nullopt;

    if (options.elapsed) {
        constexpr int TwoDigitEpochYear = 70;
        fields.year += TwoDigitEpochYear;
        ++fields.month;
        ++fields.day;
    }
    return IsPlausible(fields) ? std::optional(fields) : std::nullopt;
}

TimeValue ParseDateTimeText(QStringView text, DateParseOptions options)
{
    const auto fields = ParseDateTimeFields(text, options);
    return fields ? MakeTimeValue(*fields) : 0.0;
}

QString ExpandTimePlaceholders(TimeValue value, QString text)
{
    if (!text.contains('$'))
        return text;

    const TimeFields fields = SplitTimeValue(value);
    const auto expand = [&text](const char* placeholder, const char* pattern, int number) {
        if (text.contains(QLatin1String(placeholder)))
            text.replace(QLatin1String(placeholder), Format(pattern, number));
    };
    // The longer placeholders go first: they begin like shorter ones.
    expand("$MS", "%03d", MillisecondsOf(fields.fraction));
    expand("$Y2", "%02d", fields.year % 100);
    expand("$Y", "%04d", fields.year);
    expand("$M", "%02d", fields.month);
    expand("$D", "%02d", fields.day);
    expand("$H", "%02d", fields.hour);
    expand("$I", "%02d", fields.minute);
    expand("$S", "%02d", fields.second);
    return text;
}

QString MaskTimePlaceholders(QString text)
{
    for (const auto& [placeholder, digits] :
         {std::pair("$MS", 3), {"$Y2", 2}, {"$Y", 4}, {"$M", 2}, {"$D", 2}, {"$H", 2}, {"$I", 2}, {"$S", 2}})
        text.replace(QLatin1String(placeholder), QString(digits, u'?'));
    return text;
}

QString MakeTimestampText()
{
    return ExpandTimePlaceholders(GetLocalTimeSeconds(), "$Y$M$D$H$I$S");
}

QString FormatElapsedTime(double seconds, bool withMilliseconds)
{
    const std::int64_t whole = TruncateToInt64(seconds);
    const QString text = Format("%d:%02d:%02d", whole / SecondsPerHour, whole % SecondsPerHour / SecondsPerMinute,
                                whole % SecondsPerMinute);
    return withMilliseconds ? text + Format(".%03d", MillisecondsOf(std::fabs(FractionPart(seconds)))) : text;
}

QString FormatDuration(double seconds, bool withDays)
{
    std::int64_t rest = TruncateToInt64(seconds);
    const std::int64_t days = withDays ? rest / SecondsPerDay : 0;
    rest -= days * SecondsPerDay;
    const std::int64_t hours = rest / SecondsPerHour;
    const std::int64_t minutes = rest % SecondsPerHour / SecondsPerMinute;
    if (days != 0)
        return Format("%02d%s %02dh:%02dm:%02ds", days, text::DurationDays, hours, minutes, rest % SecondsPerMinute);
    return Format("%02d:%02d:%02d", hours, minutes, rest % SecondsPerMinute);
}
