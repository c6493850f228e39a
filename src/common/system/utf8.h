#pragma once

#include <QByteArray>

#include <optional>

// Strict conversion between UTF-8 and the code page, for bytes that pass between a peer and a file. Any thread.

enum class Conversion {
    CodePageToUtf8,
    Utf8ToCodePage
};

/// Nothing when the text is not valid or holds a character that the other side lacks.
std::optional<QByteArray> ConvertCodePage(const QByteArray& text, Conversion conversion);
/// A text that cannot be converted stays as it is.
void ConvertStringCodePage(QByteArray& text, Conversion conversion);
