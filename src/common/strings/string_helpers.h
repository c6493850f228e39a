#pragma once

// Searching, editing and cutting texts. Any thread. Positions are -1 for "not found"; an empty part or marker is
// never found.

#include <QByteArrayView>
#include <QString>
#include <QStringList>

/// The whole text against a pattern in which '?' is one character and '*' any run. An empty text never matches.
bool WildcardMatch(QStringView text, QStringView pattern, bool ignoreCase = false);

/// The search filter of the list windows: wildcard terms joined by " AND " and " OR ", from left to right and without
/// regard to case. A term holds when it matches one of the row's columns. An empty filter matches every row.
bool MatchFilterExpression(QStringView filter, const QStringList& columns);

int FindNoCase(QStringView text, QStringView part, int start = 0);
int FindCharNoCase(QStringView text, QChar character, int start = 0);
/// The last occurrence that begins at or before `start`; -1 searches from the end.
int ReverseFindNoCase(QStringView text, QStringView part, int start = -1);
int ReverseFindCharNoCase(QStringView text, QChar character, int start = -1);
int ReverseFindString(QStringView text, QStringView part, int start = -1);
int FindSubstring(QStringView text, QStringView pattern, bool noCase = false);
int FindBytes(QByteArrayView buffer, QByteArrayView pattern);
/// Occurrences that do not overlap.
int CountOccurrences(QStringView text, QStringView part);
int CountChar(QStringView text, QChar character);
/// The index of the first '.', or the length.
int LengthBeforePoint(QStringView text);

void ReplaceAt(QString& text, int position, int count, const QString& replacement);
/// Replace the first or every occurrence and return how many. Inserted text is not searched.
int ReplaceText(QString& text, const QString& old, const QString& replacement, bool all = true);
int ReplaceNoCase(QString& text, const QString& old, const QString& replacement, bool all = true);
/// Deletes from `start` up to and including the next marker, if there is one.
void DeleteThroughMarker(QString& text, int start, QChar marker);
/// Cuts off the last occurrence of the character and all after it. False when there is none.
bool TruncateAtLast(QString& text, QChar character);
void InsertRepeated(QString& text, int position, QChar character, int count);

/// Field `index`, counted from 0; empty when there are fewer.
QString GetField(QStringView text, QChar separator, int index);
QString GetFieldByString(QStringView text, QStringView separator, int index);
/// The text between the two markers, after skipping `index` start markers; empty when one is missing.
QString ExtractBetween(QStringView text, QStringView startMarker, QStringView endMarker, int index = 0);
/// All after the first occurrence of the key, without CR and LF.
QString TextAfterKey(QStringView text, QStringView key);
/// A text longer than `max` becomes its first `max` - 1 characters and "...".
[[nodiscard]] QString ShortenWithEllipsis(const QString& text, int max);
