#pragma once

#include "common/files/text_cursor.h"

#include <QByteArray>
#include <QString>

#include <optional>

// Settings files in which a key line is followed by a value line. Read the file whole, then walk it with a cursor.

/// When `line`, the line just taken, begins with the key, these take the next line as the value and return true.
bool ReadIntAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, int& value);
bool ReadFloatAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, float& value);
bool ReadTextAfterKey(TextCursor& cursor, QByteArrayView line, QByteArrayView key, QString& value);

/// The place of a key's value. A value that does not convert is 0.
struct KeyValueResult {
    TextCursor position; ///< behind the line that holds the key

    int IntValue() const;
    /// The value line, cut at 262 characters.
    QString TextValue() const;
};

/// Finds the first occurrence of the key anywhere in the text, which must outlive the result.
std::optional<KeyValueResult> FindKeyValue(QByteArrayView text, QByteArrayView key);

/// Appends two upper-case hexadecimal digits per byte, then CR LF.
void WriteHexLine(QByteArray& out, QByteArrayView data);
