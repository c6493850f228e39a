#include "common/numbers/value_format.h"

#include "common/numbers/numeric.h"

#include <algorithm>
#include <charconv>

namespace {

constexpr int Attempts = 5;
constexpr int ColumnDecimals = 4;
constexpr int DefaultPrecision = 6; // printf's, for a negative precision
constexpr double LargestFixedValue = 100000;
constexpr double SmallestFixedValue = 9.9e-5;
constexpr int ExponentStep = 3;

// With these limits the widest text fits a ValueText.
constexpr int MaxWidth = 160;
constexpr int MaxPrecision = 60;

void Append(ValueText& text, std::string_view part)
{
    const int count = std::min(static_cast<int>(part.size()), ValueText::Capacity - text.size);
    std::copy_n(part.data(), count, text.chars.data() + text.size);
    text.size += count;
}

void Assign(ValueText& text, std::string_view content)
{
    text.size = 0;
    Append(text, content);
}

void InsertBlanks(ValueText& text, int position, int count)
{
    count = std::clamp(count, 0, ValueText::Capacity - text.size);
    char* const at = text.chars.data() + position;
    std::copy_backward(at, text.chars.data() + text.size, text.chars.data() + text.size + count);
    std::fill_n(at, count, ' ');
    text.size += count;
}

void RightAlignInBuffer(ValueText& text, int width)
{
    InsertBlanks(text, 0, width - text.size);
}

/// As in printf, a negative width aligns left.
void Pad(ValueText& text, int width)
{
    if (width >= 0)
        RightAlignInBuffer(text, width);
    else
        InsertBlanks(text, text.size, -width - text.size);
}

/// "%-*.*f" when left-aligned, else "% *.*f".
void PrintFixed(ValueText& text, double value, int width, int decimals, bool leftAligned)
{
    Assign(text, !leftAligned && !std::signbit(value) ? " " : "");
    char* const begin = text.chars.data();
    const auto result = std::to_chars(begin + text.size, begin + ValueText::Capacity, value, std::chars_format::fixed,
                                      decimals < 0 ? DefaultPrecision : decimals);
    text.size = static_cast<int>(result.ptr - begin);
    Pad(text, leftAligned ? -std::abs(width) : width);
}

bool HasPoint(const ValueText& text)
{
    return text.View().find('.') != std::string_view::npos;
}

void RemoveTrailingBlanks(ValueText& text)
{
    while (text.View().ends_with(' '))
        --text.size;
}

/// Where the zeros that precede `end` begin, with the point if they follow it directly.
int StartOfTrailingZeros(const ValueText& text, int end)
{
    if (!HasPoint(text))
        return end;
    while (end > 0 && text.chars[end - 1] == '0')
        --end;
    return end > 0 && text.chars[end - 1] == '.' ? end - 1 : end;
}

void RemoveTrailingZeros(ValueText& text)
{
    text.size = StartOfTrailingZeros(text, text.size);
}

/// Blanks the last `cut` characters and the trailing zeros before them.
void BlankTrailingZeros(ValueText& text, int cut = 0)
{
    std::fill(text.chars.data() + StartOfTrailingZeros(text, text.size - cut), text.chars.data() + text.size, ' ');
}

class ValueFormatter {
public:
    ValueFormatter(ValueText& text, int width, int precision, int flags)
        : m_text(text), m_width(width), m_flags(flags), m_keptDecimals(precision),
          m_precision(Has(ValueFormat::DecimalColumn) ? ColumnDecimals : precision)
    {
    }

    void Print(double value)
    {
        if (std::isnan(value))
            Assign(m_text, "  NAN");
        else if (std::fabs(value) >= LargestFloat)
            Assign(m_text, value < 0 ? "-INF" : "+INF");
        else if (std::fabs(value) < Tolerance)
            PrintZero();
        else
            PrintToFit(value);

        if (Has(ValueFormat::RightAligned))
            RightAlignInBuffer(m_text, m_width);
    }

private:
    bool Has(int flag) const { return (m_flags & flag) != 0; }

    int ForcedExponent() const
    {
        if (Has(ValueFormat::Exponent3))
            return 3;
        if (Has(ValueFormat::Exponent6))
            return 6;
        if (Has(ValueFormat::Exponent9))
            return 9;
        return Has(ValueFormat::Exponent12) ? 12 : 0;
    }

    int ExponentFor(double value) const
    {
        const auto magnitude = static_cast<int>(std::log10(std::fabs(value)));
        if (const int forced = ForcedExponent())
            return magnitude < 0 ? -forced : forced;
        return magnitude / ExponentStep * ExponentStep - (magnitude < 0 ? ExponentStep : 0);
    }

    void PrintZero()
    {
        Assign(m_text, "0");
        if (Has(ValueFormat::LeftAligned)) {
            if (!Has(ValueFormat::Compact))
                PrintFixed(m_text, 0.0, 1, m_precision, true);
        } else if (Has(ValueFormat::LeftFilled)) {
            Pad(m_text, -m_width);
        } else {
            // Under the units digits of the other values.
            Pad(m_text, m_precision == 0 ? m_width : m_width - m_precision - 1);
            if (Has(ValueFormat::DecimalColumn))
                InsertBlanks(m_text, m_text.size, ColumnDecimals + 1);
        }
    }

    void PrintToFit(double value)
    {
        const double size = std::fabs(value);
        const bool wide = size >= LargestFixedValue || size < SmallestFixedValue || ForcedExponent() != 0;
        for (int attempt = 0; attempt < Attempts; ++attempt) {
            if (wide)
                PrintWide(value, std::max(m_precision - 2 * attempt, 0));
            else
                PrintPlain(value, m_precision < 0 ? m_precision : std::max(m_precision - attempt, 0));
            if (m_text.size <= m_width)
                return;
        }
    }

    void PrintWide(double value, int decimals)
    {
        std::array<char, 8> suffix{'E'};
        int suffixSize = 0;
        if (!Has(ValueFormat::NoExponent)) {
            const int exponent = ExponentFor(value);
            suffixSize = static_cast<int>(std::to_chars(&suffix[1], &suffix.back(), exponent).ptr - suffix.data());
            value /= PowerOfTen(exponent);
        }
        PrintFixed(m_text, value, m_width - suffixSize, decimals, Has(ValueFormat::LeftAligned));
        if (!Has(ValueFormat::LeftFilled))
            RemoveTrailingBlanks(m_text);
        if (Has(ValueFormat::Compact))
            RemoveTrailingZeros(m_text);
        Append(m_text, {suffix.data(), static_cast<std::size_t>(suffixSize)});
    }

    void PrintPlain(double value, int decimals)
    {
        if (Has(ValueFormat::LeftAligned | ValueFormat::LeftFilled)) {
            PrintFixed(m_text, value, 0, decimals, true);
            if (Has(ValueFormat::LeftFilled)) {
                BlankTrailingZeros(m_text);
                Pad(m_text, -m_width);
            }
        } else {
            PrintFixed(m_text, value, m_width, decimals, false);
            // Only decimals may be cut, also when a narrow field has left fewer than four.
            if (Has(ValueFormat::DecimalColumn))
                BlankTrailingZeros(m_text, std::clamp(ColumnDecimals - m_keptDecimals, 0, decimals));
        }
        m_text.usedPrecision = decimals;
        if (Has(ValueFormat::Compact))
            RemoveTrailingZeros(m_text);
    }

    ValueText& m_text;
    int m_width;
    int m_flags;
    int m_keptDecimals;
    int m_precision;
};

QString Deliver(const ValueText& text, int* usedPrecision)
{
    if (usedPrecision)
        *usedPrecision = text.usedPrecision;
    return text.ToString();
}

} // namespace

ValueText FormatMeasurementValue(double value, int width, int precision, int flags)
{
    ValueText text;
    text.usedPrecision = precision;
    ValueFormatter(text, std::clamp(width, 0, MaxWidth), std::clamp(precision, -MaxPrecision, MaxPrecision),
                   std::max(flags, 0))
        .Print(value);
    if (flags < 0) {
        QString aligned = text.ToString();
        AlignDecimalPoint(aligned, -std::max(flags, -MaxWidth));
        Assign(text, aligned.toStdString());
    }
    return text;
}

QString FormatMeasurementValueString(double value, int width, int precision, int flags, int* usedPrecision)
{
    return Deliver(FormatMeasurementValue(value, width, precision, flags), usedPrecision);
}

ValueText FormatValueOrStatus(double value, unsigned status, int width, int precision, int flags)
{
    if (IsStatusValid(status))
        return FormatMeasurementValue(value, width, precision, flags);

    ValueText text;
    text.isValue = false;
    Assign(text, ValueStatusText(StatusOf(status)));
    return text;
}

QString FormatValueOrStatusString(double value, unsigned status, int width, int precision, int flags,
                                  int* usedPrecision)
{
    return Deliver(FormatValueOrStatus(value, status, width, precision, flags), usedPrecision);
}

int DecimalsWithoutExponent(double value, int precision, int flags)
{
    const double size = std::fabs(value);
    const bool hasExponent = size >= Tolerance && size < SmallestFixedValue && (flags & ValueFormat::NoExponent) == 0;
    return hasExponent ? precision - static_cast<int>(std::floor(std::log10(size))) : precision;
}

bool AlignDecimalPoint(QString& text, int column)
{
    if (text.isEmpty())
        return false;

    const qsizetype point = text.indexOf('.');
    const qsizetype position = point >= 0 ? point : text.size();
    if (position < column)
        text.prepend(QString(column - position, ' '));
    for (qsizetype excess = position - column; excess > 0 && text.startsWith(' '); --excess)
        text.remove(0, 1);
    return point >= 0;
}
