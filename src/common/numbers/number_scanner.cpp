#include "common/numbers/number_scanner.h"

#include "common/strings/characters.h"

#include <QByteArray>

#include <algorithm>
#include <charconv>
#include <limits>

namespace {

struct SignedText {
    bool negative = false;
    QByteArrayView digits;
};

SignedText SplitSign(QByteArrayView text)
{
    NumberScanner scanner(text);
    scanner.SkipWhiteSpace();
    const bool negative = scanner.Skip('-');
    if (!negative)
        scanner.Skip('+');
    return {negative, scanner.Rest()};
}

/// Consumes the digits at the start of `number` from `rest`. A number beyond 64 bits stops at the limit.
std::optional<std::int64_t> TakeInteger(SignedText number, int base, QByteArrayView& rest)
{
    std::uint64_t size = 0;
    const auto [end, error] = std::from_chars(number.digits.begin(), number.digits.end(), size, base);
    if (error == std::errc::invalid_argument)
        return std::nullopt;
    rest = {end, number.digits.end()};
    if (error == std::errc::result_out_of_range)
        return number.negative ? std::numeric_limits<std::int64_t>::min() : std::numeric_limits<std::int64_t>::max();
    return static_cast<std::int64_t>(number.negative ? 0 - size : size);
}

/// For a number that no double holds: zero if it is too small, else infinity.
double LimitOf(QByteArrayView number)
{
    const bool tiny = number.contains("e-") || number.contains("E-") || number.startsWith("0.");
    return tiny ? 0.0 : std::numeric_limits<double>::infinity();
}

} // namespace

bool NumberScanner::ReadChar(char& field)
{
    if (AtEnd())
        return false;
    field = m_rest.front();
    m_rest = m_rest.sliced(1);
    return true;
}

bool NumberScanner::Skip(char literal)
{
    if (AtEnd() || m_rest.front() != literal)
        return false;
    m_rest = m_rest.sliced(1);
    return true;
}

bool NumberScanner::Skip(QByteArrayView literal)
{
    if (!m_rest.startsWith(literal))
        return false;
    m_rest = m_rest.sliced(literal.size());
    return true;
}

void NumberScanner::SkipWhiteSpace()
{
    while (!AtEnd() && IsAsciiSpace(m_rest.front()))
        m_rest = m_rest.sliced(1);
}

std::optional<std::int64_t> NumberScanner::ReadInteger()
{
    return TakeInteger(SplitSign(m_rest), 10, m_rest);
}

std::optional<std::int64_t> NumberScanner::ReadHexInteger()
{
    SignedText number = SplitSign(m_rest);
    const bool prefixed = number.digits.startsWith("0x") || number.digits.startsWith("0X");
    if (prefixed && number.digits.size() > 2 && HexDigitValue(number.digits[2]) >= 0)
        number.digits = number.digits.sliced(2);
    return TakeInteger(number, 16, m_rest);
}

std::optional<double> NumberScanner::ReadDouble()
{
    const auto [negative, digits] = SplitSign(m_rest);
    if (!digits.isEmpty() && digits.front() == '-')
        return std::nullopt;

    double size = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), size);
    if (error == std::errc::invalid_argument)
        return std::nullopt;
    if (error == std::errc::result_out_of_range)
        size = LimitOf({digits.begin(), end});
    m_rest = {end, digits.end()};
    return negative ? -size : size;
}

int LeadingInt(QByteArrayView text)
{
    using Limits = std::numeric_limits<int>;
    const std::int64_t value = NumberScanner(text).ReadInteger().value_or(0);
    return static_cast<int>(std::clamp<std::int64_t>(value, Limits::min(), Limits::max()));
}

int LeadingInt(QStringView text)
{
    return LeadingInt(text.toLatin1());
}

double LeadingDouble(QByteArrayView text)
{
    return NumberScanner(text).ReadDouble().value_or(0.0);
}

double LeadingDouble(QStringView text)
{
    return LeadingDouble(text.toLatin1());
}
