#pragma once

// Lists of texts. Any thread.

#include <QString>
#include <QStringList>

#include <array>
#include <optional>
#include <span>
#include <vector>

/// An empty last item is dropped unless `keepEmptyLast`. Empty items fill the list up to `minimumCount`.
QStringList SplitString(QStringView text, QChar separator, bool keepEmptyLast = false, int minimumCount = 0);
/// The first three lines, which may end in CR LF; missing ones are empty.
std::array<QString, 3> SplitThreeLines(QStringView text);
/// Every item is followed by the separator, the last one only without `dropLast`.
QString JoinStrings(const QStringList& items, QChar separator, bool dropLast);
/// "1", "2", ... up to `count`.
QStringList MakeNumberedTexts(int count);

/// False when the text is in the list already, in the same case. Sorting disregards case.
bool AddUniqueString(QStringList& list, const QString& text, bool sorted = false);
void MergeUniqueStrings(QStringList& target, const QStringList& source);

int FindStringInArray(const QStringList& list, QStringView text, int notFound = -1);
int IndexOfString(const QStringList& list, QStringView text);
/// For tables of ASCII keywords.
int FindInStringTable(std::span<const char* const> table, QStringView text, int notFound = -1, bool noCase = false);

struct PropertyString {
    QString name;
    QString value;

    bool operator==(const PropertyString&) const = default;
};

/// Appends the items of the text as name, value, name, value. An odd last item is ignored.
void ParsePropertyPairs(std::vector<PropertyString>& properties, QStringView text, QChar separator);
std::optional<QString> GetPropertyValue(const std::vector<PropertyString>& properties, QStringView name);
