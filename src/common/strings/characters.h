#pragma once

// Character classes and character sets. Any thread.

#include <QString>

// The classes of the C locale, whatever the user's, and safe for bytes above 127.
// clang-format off
constexpr bool IsAsciiDigit(char32_t c) { return c >= '0' && c <= '9'; }
constexpr bool IsAsciiLetter(char32_t c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); }
constexpr bool IsAsciiLetterOrDigit(char32_t c) { return IsAsciiLetter(c) || IsAsciiDigit(c); }
constexpr bool IsAsciiSpace(char32_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
// clang-format on

/// -1 for a character that is no hexadecimal digit.
constexpr int HexDigitValue(char32_t c)
{
    if (IsAsciiDigit(c))
        return static_cast<int>(c - '0');
    if (c >= 'A' && c <= 'F')
        return static_cast<int>(c - 'A') + 10;
    return c >= 'a' && c <= 'f' ? static_cast<int>(c - 'a') + 10 : -1;
}

/// Only ASCII letters and digits, German letters, common punctuation and `extraAllowed`. An empty name is valid.
bool IsValidNameText(QStringView name, QStringView extraAllowed = {});
/// Deletes every character below 32.
void RemoveControlChars(QString& text);
/// Makes blanks of them, for a text that becomes a field of a line.
[[nodiscard]] QString BlankControlChars(QString text);
/// Changes ASCII letters and the three umlauts, nothing else.
[[nodiscard]] QString UpperCaseWithUmlauts(QString text);
