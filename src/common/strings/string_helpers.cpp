#include "common/strings/string_helpers.h"

#include <algorithm>

namespace {

int Find(QStringView text, QStringView part, qsizetype start, Qt::CaseSensitivity sensitivity = Qt::CaseSensitive)
{
    return part.isEmpty() || start < 0 ? -1 : static_cast<int>(text.indexOf(part, start, sensitivity));
}

int ReverseFind(QStringView text, QStringView part, int start, Qt::CaseSensitivity sensitivity)
{
    const qsizetype lastFit = text.size() - part.size();
    if (part.isEmpty() || lastFit < 0)
        return -1;
    return static_cast<int>(text.lastIndexOf(part, start < 0 || start > lastFit ? lastFit : start, sensitivity));
}

int Replace(QString& text, QStringView old, QStringView replacement, bool all, Qt::CaseSensitivity sensitivity)
{
    QString result;
    QStringView rest = text;
    int count = 0;
    for (int found = 0; (all || count == 0) && (found = Find(rest, old, 0, sensitivity)) >= 0; ++count) {
        result.append(rest.left(found)).append(replacement);
        rest = rest.mid(found + old.size());
    }
    if (count > 0)
        text = result.append(rest);
    return count;
}

} // namespace

bool WildcardMatch(QStringView text, QStringView pattern, bool ignoreCase)
{
    if (text.isEmpty())
        return false;

    const auto matches = [ignoreCase](QChar wanted, QChar character) {
        return wanted == '?' || wanted == character || (ignoreCase && wanted.toUpper() == character.toUpper());
    };
    // After a mismatch only the latest '*' has to take one more character, so no pattern can take exponential time.
    qsizetype next = 0;
    qsizetype afterStar = -1;
    qsizetype starEnd = 0;
    for (qsizetype position = 0; position < text.size();) {
        if (next < pattern.size() && pattern[next] == '*') {
            afterStar = ++next;
            starEnd = position;
        } else if (next < pattern.size() && matches(pattern[next], text[position])) {
            ++next;
            ++position;
        } else if (afterStar >= 0) {
            next = afterStar;
            position = ++starEnd;
        } else {
            return false;
        }
    }
    return std::ranges::all_of(pattern.mid(next), [](QChar wanted) { return wanted == '*'; });
}

bool MatchFilterExpression(QStringView filter, const QStringList& columns)
{
    constexpr QStringView And = u" AND ";
    constexpr QStringView Or = u" OR ";

    bool result = filter.isEmpty();
    bool pendingAnd = false;
    while (!filter.isEmpty()) {
        const int andAt = FindNoCase(filter, And);
        const int orAt = FindNoCase(filter, Or);
        const bool andComesNext = andAt >= 0 && (orAt < 0 || andAt < orAt);
        const int split = andComesNext ? andAt : orAt;
        const QStringView term = split > 0 ? filter.left(split) : filter;

        const bool match = std::ranges::any_of(columns, [pattern = term.trimmed()](const QString& column) {
            return WildcardMatch(column, pattern, true);
        });
        result = pendingAnd ? result && match : result || match;
        pendingAnd = andComesNext;
        filter = filter.mid(term.size() + (andComesNext ? And : Or).size());
    }
    return result;
}

int FindNoCase(QStringView text, QStringView part, int start)
{
    return Find(text, part, start, Qt::CaseInsensitive);
}

int FindCharNoCase(QStringView text, QChar character, int start)
{
    return FindNoCase(text, QStringView(&character, 1), start);
}

int ReverseFindNoCase(QStringView text, QStringView part, int start)
{
    return ReverseFind(text, part, start, Qt::CaseInsensitive);
}

int ReverseFindCharNoCase(QStringView text, QChar character, int start)
{
    return ReverseFindNoCase(text, QStringView(&character, 1), start);
}

int ReverseFindString(QStringView text, QStringView part, int start)
{
    return ReverseFind(text, part, start, Qt::CaseSensitive);
}

int FindSubstring(QStringView text, QStringView pattern, bool noCase)
{
    return Find(text, pattern, 0, noCase ? Qt::CaseInsensitive : Qt::CaseSensitive);
}

int FindBytes(QByteArrayView buffer, QByteArrayView pattern)
{
    return pattern.isEmpty() ? -1 : static_cast<int>(buffer.indexOf(pattern));
}

int CountOccurrences(QStringView text, QStringView part)
{
    int count = 0;
    for (int found = Find(text, part, 0); found >= 0; found = Find(text, part, found + part.size()))
        ++count;
    return count;
}

int CountChar(QStringView text, QChar character)
{
    return static_cast<int>(text.count(character));
}

int LengthBeforePoint(QStringView text)
{
    return static_cast<int>(std::ranges::find(text, QChar('.')) - text.begin());
}

void ReplaceAt(QString& text, int position, int count, const QString& replacement)
{
    text.replace(std::clamp<qsizetype>(position, 0, text.size()), std::max(count, 0), replacement);
}

int ReplaceText(QString& text, const QString& old, const QString& replacement, bool all)
{
    return Replace(text, old, replacement, all, Qt::CaseSensitive);
}

int ReplaceNoCase(QString& text, const QString& old, const QString& replacement, bool all)
{
    return Replace(text, old, replacement, all, Qt::CaseInsensitive);
}

void DeleteThroughMarker(QString& text, int start, QChar marker)
{
    if (const int found = Find(text, QStringView(&marker, 1), start); found >= 0)
        text.remove(start, found - start + 1);
}

bool TruncateAtLast(QString& text, QChar character)
{
    const qsizetype found = text.lastIndexOf(character);
    if (found >= 0)
        text.truncate(found);
    return found >= 0;
}

void InsertRepeated(QString& text, int position, QChar character, int count)
{
    ReplaceAt(text, position, 0, QString(std::max(count, 0), character));
}

QString GetField(QStringView text, QChar separator, int index)
{
    return GetFieldByString(text, QStringView(&separator, 1), index);
}

QString GetFieldByString(QStringView text, QStringView separator, int index)
{
    for (;; --index) {
        const int end = Find(text, separator, 0);
        if (index == 0)
            return (end >= 0 ? text.left(end) : text).toString();
        if (end < 0)
            return {};
        text = text.mid(end + separator.size());
    }
}

QString ExtractBetween(QStringView text, QStringView startMarker, QStringView endMarker, int index)
{
    int start = Find(text, startMarker, 0);
    for (; index > 0 && start >= 0; --index)
        start = Find(text, startMarker, start + endMarker.size());
    if (start < 0)
        return {};

    const QStringView rest = text.mid(start + startMarker.size());
    const int end = Find(rest, endMarker, 0);
    return end >= 0 ? rest.left(end).toString() : QString();
}

QString TextAfterKey(QStringView text, QStringView key)
{
    const int found = Find(text, key, 0);
    return found >= 0 ? text.mid(found + key.size()).toString().remove('\r').remove('\n') : QString();
}

QString ShortenWithEllipsis(const QString& text, int max)
{
    return text.size() > max ? text.left(std::max(max - 1, 0)) + "..." : text;
}
