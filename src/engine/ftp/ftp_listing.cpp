#include "engine/ftp/ftp_listing.h"

#include "common/system/utf8.h"
#include "common/time/calendar.h"
#include "common/time/clock.h"

#include <QRegularExpression>

#include <optional>

namespace {

constexpr int HoursPerHalfDay = 12;
constexpr int MonthNameLength = 3;

QRegularExpression Pattern(const char* pattern)
{
    return QRegularExpression(pattern, QRegularExpression::CaseInsensitiveOption);
}

int Number(const QRegularExpressionMatch& match, const char* name)
{
    return match.captured(name).toInt();
}

TimeValue TimeOf(const QRegularExpressionMatch& match, int year, int month, int hour)
{
    return MakeTimeValue({Number(match, "day"), month, year, hour, Number(match, "minute"), Number(match, "second")});
}

/// "type=file;size=12;modify=20241224130509; name"
std::optional<FTPFileInfo> ParseFacts(const QString& line)
{
    static const QRegularExpression form = Pattern(R"(^(?<facts>(?:[^ ;=]+=[^ ;]*;)+) (?<name>.+)$)");
    static const QRegularExpression type = Pattern("(?:^|;)type=(file|dir);");
    static const QRegularExpression size = Pattern(R"((?:^|;)size=(\d+);)");
    static const QRegularExpression time =
        Pattern(R"((?:^|;)modify=(?<year>\d{4})(?<month>\d\d)(?<day>\d\d)(?<hour>\d\d)(?<minute>\d\d)(?<second>\d\d))");
    const QRegularExpressionMatch match = form.match(line);
    const QString facts = match.captured("facts");
    const QString kind = type.match(facts).captured(1).toLower();
    if (kind.isEmpty())
        return std::nullopt;
    const QRegularExpressionMatch at = time.match(facts);
    return FTPFileInfo{match.captured("name"), size.match(facts).captured(1).toULongLong(),
                       at.hasMatch() ? TimeOf(at, Number(at, "year"), Number(at, "month"), Number(at, "hour")) : 0,
                       kind == "dir"};
}

/// "-rw-r--r-- 1 owner group 12 Dec 24 13:05 name", with the year in place of the time for an older file.
std::optional<FTPFileInfo> ParseUnixLine(const QString& line)
{
    static const QString months = "janfebmaraprmayjunjulaugsepoctnovdec";
    static const QRegularExpression form =
        Pattern(R"(^(?<kind>[-d])\S{9,}\s.*?\b(?<size>\d+)\s+(?<month>[a-z]{3})\s+(?<day>\d\d?)\s+)"
                R"((?:(?<year>\d{4})|(?<hour>\d\d?):(?<minute>\d\d))\s+(?<name>.+)$)");
    const QRegularExpressionMatch match = form.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    const int month = static_cast<int>(months.indexOf(match.captured("month").toLower())) / MonthNameLength + 1;
    int year = Number(match, "year");
    if (year == 0) {
        // The server's clock may be ahead, also on New Year's Eve.
        const TimeValue latest = GetLocalTimeSeconds() + SecondsPerDay;
        year = SplitTimeValue(latest).year;
        year -= TimeOf(match, year, month, 0) > latest;
    }
    return FTPFileInfo{match.captured("name"), match.captured("size").toULongLong(),
                       TimeOf(match, year, month, Number(match, "hour")), match.captured("kind") == "d"};
}

/// "12-24-24  01:05PM  12 name", with "<DIR>" in place of the size for a folder.
std::optional<FTPFileInfo> ParseDosLine(const QString& line)
{
    static const QRegularExpression form = Pattern(
        R"(^(?<month>\d\d)[-/](?<day>\d\d)[-/](?<year>\d{2,4})\s+(?<hour>\d\d?):(?<minute>\d\d)\s?(?<half>[AP]M)?)"
        R"(\s+(?:<DIR>|(?<size>[\d,]+))\s+(?<name>.+)$)");
    const QRegularExpressionMatch match = form.match(line);
    if (!match.hasMatch())
        return std::nullopt;
    int hour = Number(match, "hour");
    if (const QString half = match.captured("half").toUpper(); !half.isEmpty())
        hour = hour % HoursPerHalfDay + (half == "PM" ? HoursPerHalfDay : 0);
    return FTPFileInfo{match.captured("name"), match.captured("size").remove(u',').toULongLong(),
                       TimeOf(match, ExpandTwoDigitYear(Number(match, "year")), Number(match, "month"), hour),
                       match.captured("size").isEmpty()};
}

bool IsHarmless(const QString& name)
{
    static const QRegularExpression harmful(R"([/\\\x00-\x1F]|\.\.|^\.$)");
    return !name.contains(harmful);
}

} // namespace

std::vector<FTPFileInfo> ParseFtpListing(QByteArrayView listing)
{
    std::vector<FTPFileInfo> entries;
    for (QString line : DecodeEither(listing).split(u'\n')) {
        if (line.endsWith(u'\r'))
            line.chop(1);
        for (const auto parse : {ParseFacts, ParseUnixLine, ParseDosLine}) {
            const std::optional<FTPFileInfo> entry = parse(line);
            if (entry && IsHarmless(entry->name))
                entries.push_back(*entry);
            if (entry)
                break;
        }
    }
    return entries;
}
