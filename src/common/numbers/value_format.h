#pragma once

// The one formatter of measured values. Any thread; always with a decimal point, whatever the locale.

#include "common/numbers/value_status.h"

#include <QString>

#include <array>
#include <string_view>

/// The `flags` of FormatMeasurementValue: an OR of these bits, or PointAtColumn alone.
struct ValueFormat {
    static constexpr int RightAligned = 0x001;
    static constexpr int LeftAligned = 0x002;       ///< without trailing blanks
    static constexpr int DecimalColumn = 0x004;     ///< four decimal columns, the unused ones blank
    static constexpr int LeftFilled = 0x008;        ///< filled to the width; trailing zeros become blanks
    static constexpr int Compact = 0x010;           ///< without trailing zeros
    static constexpr int AutomaticExponent = 0x100; ///< the same as none of the following
    static constexpr int NoExponent = 0x200;
    static constexpr int Exponent3 = 0x400;
    static constexpr int Exponent6 = 0x800;
    static constexpr int Exponent9 = 0x1000;
    static constexpr int Exponent12 = 0x2000;

    static constexpr int PointAtColumn(int column) { return -column; }
};

/// A formatted value, held without heap memory.
struct ValueText {
    static constexpr int Capacity = 200;

    std::array<char, Capacity> chars;
    int size = 0;
    int usedPrecision = 0; ///< fewer decimals than asked for when the field was too narrow
    bool isValue = true;   ///< false for a status text

    std::string_view View() const { return {chars.data(), static_cast<std::size_t>(size)}; }
    QString ToString() const { return QString::fromLatin1(chars.data(), size); }
};

/// Drops decimals to fit the width. Large and tiny values get an exponent that is a multiple of 3.
ValueText FormatMeasurementValue(double value, int width, int precision, int flags = 0);
QString FormatMeasurementValueString(double value, int width, int precision, int flags = 0,
                                     int* usedPrecision = nullptr);

/// The status text in place of the value unless the low four bits of the status are 0.
ValueText FormatValueOrStatus(double value, unsigned status, int width, int precision, int flags = 0);
QString FormatValueOrStatusString(double value, unsigned status, int width, int precision, int flags = 0,
                                  int* usedPrecision = nullptr);

/// For a plain number: where the flags give a tiny value an exponent, as many decimals as show the same digits.
int DecimalsWithoutExponent(double value, int precision, int flags);

/// Adds or removes leading blanks so that the point, or the end, stands at the column. Tells if there is a point.
bool AlignDecimalPoint(QString& text, int column);
