#include "toolkit/forms/number_entry.h"

#include "common/format.h"

#include <array>
#include <charconv>
#include <cmath>

namespace {

template <class Real>
QString ShortestText(Real value)
{
    constexpr double SmallestPlain = 1e-6;
    constexpr double LargestPlain = 1e16;
    const bool plain = value == 0 || (std::abs(value) >= SmallestPlain && std::abs(value) < LargestPlain);
    std::array<char, 64> buffer;
    const auto result = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value,
                                      plain ? std::chars_format::fixed : std::chars_format::scientific);
    return QString::fromLatin1(buffer.data(), result.ptr - buffer.data());
}

} // namespace

QString FormatNumberEntry(double value, const NumberRule& rule)
{
    if (rule.decimals && rule.kind != NumberRule::Kind::Integer)
        return QString::number(value, 'f', *rule.decimals);
    return rule.kind == NumberRule::Kind::Float ? ShortestText(static_cast<float>(value)) : ShortestText(value);
}

std::optional<double> ParseNumberEntry(const QString& text, const NumberRule& rule)
{
    bool isNumber = false;
    const double value = rule.kind == NumberRule::Kind::Integer ? static_cast<double>(text.toLongLong(&isNumber))
                                                                : QString(text).replace(',', '.').toDouble(&isNumber);
    const double largest =
        rule.kind == NumberRule::Kind::Float ? std::numeric_limits<float>::max() : std::numeric_limits<double>::max();
    if (!isNumber || !(std::abs(value) <= largest))
        return std::nullopt;
    return value;
}

std::optional<QString> CheckNumberEntry(std::optional<double> value, const NumberRule& rule)
{
    // A float is compared as a float: 0.7f lies just below 0.7.
    const auto rounded = [&](double number) {
        return rule.kind == NumberRule::Kind::Float ? static_cast<float>(number) : number;
    };
    if (value && rounded(*value) >= rounded(rule.minimum) && rounded(*value) <= rounded(rule.maximum))
        return std::nullopt;
    if (!rule.message.isEmpty())
        return rule.message;
    const char* what = rule.kind == NumberRule::Kind::Integer ? "an integer" : "a number";
    const bool nameRange = rule.hasRange || (value && rule.kind == NumberRule::Kind::Integer);
    if (!nameRange)
        return Format("Please enter %s.", what);
    return Format("Please enter %s between %s and %s.", what, ShortestText(rule.minimum), ShortestText(rule.maximum));
}
