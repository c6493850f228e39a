#include "common/strings/string_lists.h"

#include <algorithm>

QStringList SplitString(QStringView text, QChar separator, bool keepEmptyLast, int minimumCount)
{
    QStringList items = text.toString().split(separator);
    if (!keepEmptyLast && items.constLast().isEmpty())
        items.removeLast();
    if (items.size() < minimumCount)
        items.resize(minimumCount);
    return items;
}

std::array<QString, 3> SplitThreeLines(QStringView text)
{
    const QStringList lines = SplitString(text.toString().remove('\r'), '\n', true, 3);
    return {lines[0], lines[1], lines[2]};
}

QString JoinStrings(const QStringList& items, QChar separator, bool dropLast)
{
    return dropLast || items.isEmpty() ? items.join(separator) : items.join(separator) + separator;
}

QStringList MakeNumberedTexts(int count)
{
    QStringList texts;
    for (int number = 1; number <= count; ++number)
        texts.append(QString::number(number));
    return texts;
}

bool AddUniqueString(QStringList& list, const QString& text, bool sorted)
{
    if (list.contains(text))
        return false;
    const auto isGreater = [&text](const QString& item) { return item.compare(text, Qt::CaseInsensitive) > 0; };
    list.insert(sorted ? std::find_if(list.cbegin(), list.cend(), isGreater) : list.cend(), text);
    return true;
}

void MergeUniqueStrings(QStringList& target, const QStringList& source)
{
    for (const QString& text : source)
        AddUniqueString(target, text);
}

int FindStringInArray(const QStringList& list, QStringView text, int notFound)
{
    const int index = IndexOfString(list, text);
    return index >= 0 ? index : notFound;
}

int IndexOfString(const QStringList& list, QStringView text)
{
    return static_cast<int>(list.indexOf(text));
}

int FindInStringTable(std::span<const char* const> table, QStringView text, int notFound, bool noCase)
{
    const auto found = std::ranges::find_if(table, [&](const char* entry) {
        return text.compare(QLatin1String(entry), noCase ? Qt::CaseInsensitive : Qt::CaseSensitive) == 0;
    });
    return found != table.end() ? static_cast<int>(found - table.begin()) : notFound;
}

void ParsePropertyPairs(std::vector<PropertyString>& properties, QStringView text, QChar separator)
{
    const QStringList items = SplitString(text, separator);
    for (qsizetype index = 0; index + 1 < items.size(); index += 2)
        properties.push_back({items[index], items[index + 1]});
}

std::optional<QString> GetPropertyValue(const std::vector<PropertyString>& properties, QStringView name)
{
    const auto found = std::ranges::find_if(properties, [name](const auto& pair) { return pair.name == name; });
    return found != properties.end() ? std::optional(found->value) : std::nullopt;
}
