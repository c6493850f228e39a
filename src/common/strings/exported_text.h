#pragma once

#include "common/strings/stored_text.h"

// Texts in files for other programs. They are in the code page; a file with a letter that it lacks is in UTF-8 and
// begins with the mark of that. Any thread.

inline constexpr char Utf8Mark[] = "\xEF\xBB\xBF";

/// Whether text in the form of `ToStoredText` has such a letter.
bool NeedsUtf8(QByteArrayView storedText);
/// The content of a whole file from text in that form.
QByteArray ToExportedText(QByteArray storedText);
inline QByteArray ToExportedText(const QString& text)
{
    return ToExportedText(ToStoredText(text));
}
