#include "engine/project/file/sections/section_writer.h"

#include "common/strings/stored_text.h"
#include "engine/project/file/sections/key_lookalikes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>

namespace {

constexpr int PaddedKeyWidth = 10;
constexpr int ShortestDigits = 6;
constexpr int HexBase = 16;
/// Holds the largest double in fixed form.
constexpr std::size_t LongestNumber = 330;

template <class... Arguments>
void AppendNumber(QByteArray& bytes, Arguments... arguments)
{
    std::array<char, LongestNumber> digits;
    const char* end = std::to_chars(digits.begin(), digits.end(), arguments...).ptr;
    bytes.append(digits.data(), end - digits.data());
}

/// Of a small number, such as a current in amperes, the usual decimals would leave a few digits or none.
bool NeedsMoreDecimals(Fixed field)
{
    constexpr double Small = 0.1;
    constexpr double Tolerance = 1e-5;
    const double size = std::abs(field.value);
    if (field.decimals == 0 || size == 0 || size >= Small)
        return false;
    const double scaled = size * std::pow(10, field.decimals);
    return std::abs(scaled - std::round(scaled)) > Tolerance * scaled;
}

} // namespace

void SectionWriter::Line(QByteArrayView bytes)
{
    m_bytes.append(bytes).append(m_lineEnd);
}

void SectionWriter::PaddedKey(QByteArrayView key)
{
    Line(key.toByteArray().leftJustified(PaddedKeyWidth));
}

void SectionWriter::EmptyLines(int count)
{
    for (; count > 0; --count)
        m_bytes.append(m_lineEnd);
}

void SectionWriter::Lines(QByteArray bytes)
{
    DisguiseKeyLines(bytes);
    m_bytes.append(bytes);
}

void SectionWriter::PutInteger(std::int32_t value)
{
    AppendNumber(m_bytes, value);
}

void SectionWriter::Put(Fixed field)
{
    if (NeedsMoreDecimals(field))
        AppendNumber(m_bytes, field.value, std::chars_format::fixed);
    else
        AppendNumber(m_bytes, field.value, std::chars_format::fixed, field.decimals);
}

void SectionWriter::Put(Shortest field)
{
    AppendNumber(m_bytes, field.value, std::chars_format::general, ShortestDigits);
}

void SectionWriter::Put(Hex field)
{
    const QByteArray digits = QByteArray::number(field.value, HexBase);
    m_bytes.append(field.upperCase ? digits.toUpper() : digits);
}

void SectionWriter::Put(Reserved field)
{
    m_bytes.append('0');
    for (int written = 1; written < field.count; ++written)
        m_bytes.append(",0");
}

void SectionWriter::Put(const QString& text)
{
    if (text.isEmpty())
        return;
    QByteArray bytes = ToStoredText(text);
    std::ranges::replace_if(
        bytes, [](char byte) { return byte == '\r' || byte == '\n' || byte == '\0'; }, ' ');
    DisguiseKeyLines(bytes);
    m_bytes.append(bytes);
}
