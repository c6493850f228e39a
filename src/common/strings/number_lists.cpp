#include "common/strings/number_lists.h"

#include "common/format.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/string_lists.h"

#include <QRegularExpression>

namespace {

/// People also part numbers by semicolons and blanks, and put blanks around any separator.
QString WithCommas(QStringView list)
{
    static const QRegularExpression comma(" ?[,;][ ,;]*|(?<=\\d) (?=\\d)");
    static const QRegularExpression hyphen(" ?- ?");
    return list.toString().simplified().replace(hyphen, "-").replace(comma, ",");
}

template <typename Number>
QString JoinList(std::span<const Number> list, int offset)
{
    QStringList items;
    for (const Number number : list)
        items.append(Format("%d", std::int64_t{number} + offset));
    return items.join(',');
}

bool ContinuesRun(std::int64_t previous, std::int64_t next)
{
    return next >= 0 && next >= previous && next - previous <= 1;
}

template <typename Number>
QString JoinRanges(std::span<const Number> list, bool twoDigits)
{
    const auto print = [twoDigits](Number number) { return Format(twoDigits ? "%02d" : "%d", number); };
    QStringList items;
    for (std::size_t first = 0, last = 0; first < list.size(); first = ++last) {
        while (last + 1 < list.size() && ContinuesRun(list[last], list[last + 1]))
            ++last;
        QString item = print(list[first]);
        if (last > first)
            item += (std::int64_t{list[last]} - list[first] >= 2 ? '-' : ',') + print(list[last]);
        items.append(item);
    }
    return items.join(',');
}

template <typename Number>
bool AddUnique(std::vector<Number>& list, Number value, bool sorted)
{
    if (std::ranges::find(list, value) != list.end())
        return false;
    list.insert(sorted ? std::ranges::find_if(list, [value](Number item) { return item > value; }) : list.end(), value);
    return true;
}

int NumberOfPiece(QStringView piece, const RangeListOptions& options)
{
    if (!options.numberOfName)
        return LeadingInt(piece);
    const int number = options.numberOfName(piece.toString());
    if (number == 0 && options.onUnknownName)
        options.onUnknownName(piece.toString());
    return number;
}

template <typename Predicate>
QStringView TakeWhile(QStringView& text, Predicate belongs)
{
    const QStringView piece(text.begin(), std::ranges::find_if_not(text, belongs));
    text = text.mid(piece.size());
    return piece;
}

} // namespace

QString JoinIntList(std::span<const int> list, int offset)
{
    return JoinList(list, offset);
}

QString JoinUIntList(std::span<const unsigned> list, int offset)
{
    return JoinList(list, offset);
}

QString JoinIntRanges(std::span<const int> list, bool twoDigits)
{
    return JoinRanges(list, twoDigits);
}

QString JoinUIntRanges(std::span<const unsigned> list, bool twoDigits)
{
    return JoinRanges(list, twoDigits);
}

std::vector<int> ParseIntList(QStringView text, int offset, int max, int min)
{
    std::vector<int> list;
    for (const QString& item : SplitString(WithCommas(text), ',')) {
        const qsizetype hyphen = item.indexOf('-');
        const std::int64_t first = LeadingInt(item);
        const std::int64_t last = hyphen > 0 ? LeadingInt(item.mid(hyphen + 1)) : first;
        const std::int64_t end = std::min<std::int64_t>(last + offset, max);
        for (auto value = std::max<std::int64_t>(first + offset, min); value <= end; ++value) {
            if (list.size() == MaxParsedListSize)
                return list;
            list.push_back(static_cast<int>(value));
        }
    }
    return list;
}

std::vector<unsigned> ParseUIntList(QStringView text, int offset, int max, int min)
{
    const std::vector<int> list = ParseIntList(text, offset, max, min);
    return {list.begin(), list.end()};
}

std::vector<unsigned> NonZeroByteIndices(std::span<const std::uint8_t> bytes)
{
    std::vector<unsigned> numbers;
    for (unsigned index = 0; index < bytes.size(); ++index) {
        if (bytes[index] != 0)
            numbers.push_back(index + 1);
    }
    return numbers;
}

bool CopyUIntArrayIfChanged(const std::vector<unsigned>& source, std::vector<unsigned>& target)
{
    if (source == target)
        return false;
    target = source;
    return true;
}

bool AddUniqueInt(std::vector<int>& list, int value, bool sorted)
{
    return AddUnique(list, value, sorted);
}

bool AddUniqueUInt(std::vector<unsigned>& list, unsigned value, bool sorted)
{
    return AddUnique(list, value, sorted);
}

bool ParseRangeList(QStringView text, std::vector<std::uint8_t>& selection, int lineCount,
                    const RangeListOptions& options)
{
    if (lineCount <= 0)
        return false;
    if (std::ssize(selection) < lineCount)
        selection.resize(lineCount);

    const int base = options.zeroBased ? 0 : 1;
    const auto mark = [&](int first, int last) {
        const int from = std::max(first, base);
        const int to = std::min(last, lineCount - 1 + base);
        if (from <= to)
            std::fill_n(selection.begin() + (from - base), to - from + 1, options.unselect ? 0 : 1);
        return from <= to;
    };

    const QString list = WithCommas(text);
    bool applied = false;
    for (text = list; !text.isEmpty(); text = text.mid(1)) {
        const int first = NumberOfPiece(TakeWhile(text, [](QChar c) { return c != '-' && c != ','; }), options);
        if (first == 0 && !options.zeroBased)
            break;
        if (text.isEmpty())
            return mark(first, first) || applied;

        int last = first;
        if (text.front() == '-') {
            text = text.mid(1);
            const QStringView end = TakeWhile(text, [](QChar c) { return IsAsciiLetterOrDigit(c.unicode()); });
            if (end.isEmpty())
                break;
            last = NumberOfPiece(end, options);
        }
        mark(first, last);
        applied = true;
    }
    return applied;
}
