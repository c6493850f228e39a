#pragma once

// Numbers as users type and read them. Any thread; independent of the locale.
// For lines of files and devices see common/numbers/number_scanner.h.

#include <QString>

#include <climits>
#include <cstdint>

/// Ignores blanks, takes ',' for '.', knows "INF" and "-INF" and clamps to the float range. An empty text is 0.
/// `ok` becomes false when characters follow the number, which is returned all the same.
double ParseFloatValue(QStringView text, bool* ok = nullptr);
/// Decimal, or hexadecimal after "0x"; clamped to `min`, then to `max`.
int ParseIntValue(QStringView text, bool* ok = nullptr, int min = INT_MIN, int max = INT_MAX);

/// An optional '-' and digits, apart from surrounding white space.
bool IsIntegerText(QStringView text);
/// Digits only, with a value in the range. An empty text counts as 0.
bool IsNumberInRange(QStringView text, int min, int max);
/// The number at the first digit, with a '-' directly before it.
int ParseFirstInt(QStringView text, int defaultValue = 0);
/// 0 when the text does not begin with a hexadecimal number.
int ParseHexText(QStringView text);

/// With `precision` decimals less the trailing zeros.
QString FormatTrimmedDouble(double value, int precision);
QString FloatToString(float value); ///< "%g", but a typed number keeps its digits, and so does one from a million on
QString IntToString(int value);
QString FormatHexInt(int value); ///< "%X"
/// The smaller the value, the more decimals.
QString FormatFloatAutoDecimals(float value);
/// "1023", "1.0 KB", "1.5 MB".
QString FormatByteSize(std::int64_t size);
