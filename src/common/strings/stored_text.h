#pragma once

#include "common/format.h"

// Texts in the files that the program writes for itself. They are in the code page; a UTF-16 unit that the code page
// lacks is stored as an escape: the byte 0x81, which it leaves open, 'u' and four upper-case hexadecimal digits.
// Instruments and the files of other programs know no such escape and get `ToCodePage`. Any thread.

inline constexpr char StoredEscapeMark = '\x81';

QByteArray ToStoredText(const QString& text);
QString FromStoredText(QByteArrayView bytes);

template <class Pattern, class... Arguments>
QByteArray FormatStored(const Pattern& pattern, const Arguments&... arguments)
{
    return ToStoredText(Format(pattern, arguments...));
}

/// For a field of fixed size: as many whole letters as fit.
QByteArray ToStoredText(const QString& text, qsizetype maxBytes);

/// The bytes of the first `count` letters.
QByteArrayView FirstStoredLetters(QByteArrayView bytes, qsizetype count);

/// Turns the ASCII letter at `position` into an escape, so that a search for a key does not find the text.
void EscapeStoredLetter(QByteArray& bytes, qsizetype position);
