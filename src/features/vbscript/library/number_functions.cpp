#include "features/vbscript/language/runtime.h"
#include "features/vbscript/library/library.h"
#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/locale.h"
#include "features/vbscript/values/operators.h"

#include "common/time/clock.h"

#include <bit>
#include <cmath>

namespace vbs {

namespace {

constexpr int ExactDigits = 15;
constexpr std::uint32_t SeedMask = 0xFFFFFF;

/// Applies `round` and keeps the subtype.
template <class Rounding>
Value RoundedAs(const Value& argument, Rounding round)
{
    const Value value = ToPlain(argument);
    switch (value.GetType()) {
    case Type::Single:
        return static_cast<float>(round(value.Real()));
    case Type::Double:
    case Type::String:
        return round(ToDouble(value));
    case Type::Date:
        return Value::Date(round(value.Real()));
    case Type::Currency:
        return Value::Currency(ToCurrency(round(ToDouble(value))));
    default:
        return Add(value, Value());
    }
}

Value Round(Arguments a)
{
    const int decimals = LongOr(a, 1, 0);
    Require(decimals >= 0);
    const double scale = std::pow(10.0, decimals);
    return RoundedAs(a[0], [scale](double number) {
        return std::abs(number * scale) < 0x1p52 ? std::nearbyint(number * scale) / scale : number;
    });
}

Value Abs(Arguments a)
{
    const Value value = ToPlain(a[0]);
    return ToDouble(value) < 0 ? Negate(value) : Subtract(value, Value());
}

Value Sgn(Arguments a)
{
    const double number = ToDouble(a[0]);
    return static_cast<std::int16_t>((number > 0) - (number < 0));
}

Value Sqr(Arguments a)
{
    const double number = ToDouble(a[0]);
    Require(number >= 0);
    return std::sqrt(number);
}

Value Log(Arguments a)
{
    const double number = ToDouble(a[0]);
    Require(number > 0);
    return std::log(number);
}

/// The language's own sequence, on which scripts without Randomize may rely.
Value Rnd(Arguments a)
{
    constexpr std::uint32_t Factor = 0x43FD43FD;
    constexpr std::uint32_t Increment = 0xC39EC3;
    std::uint32_t& seed = Runtime::Current().randomSeed;
    const float choice = IsGiven(a, 0) ? ToSingle(a[0]) : 1;
    if (choice < 0)
        seed = std::bit_cast<std::uint32_t>(choice) + (std::bit_cast<std::uint32_t>(choice) >> 24);
    if (choice != 0)
        seed = (seed * Factor + Increment) & SeedMask;
    return static_cast<float>(seed) / (SeedMask + 1);
}

Value Randomize(Arguments a)
{
    const double source = IsGiven(a, 0) ? ToDouble(a[0]) : std::fmod(GetLocalTimeSeconds(), SecondsPerDay);
    const auto high = static_cast<std::uint32_t>(std::bit_cast<std::uint64_t>(source) >> 32);
    std::uint32_t& seed = Runtime::Current().randomSeed;
    seed = (seed & UINT8_MAX) | (((high ^ (high >> 16)) & UINT16_MAX) << 8);
    return {};
}

Value InRadix(const Value& value, int radix)
{
    const bool isShort = value.Is(Type::Integer) || value.Is(Type::Boolean);
    return QString::number(static_cast<uint>(ToLong(value)) & (isShort ? UINT16_MAX : UINT32_MAX), radix).toUpper();
}

Value Rgb(Arguments a)
{
    int color = 0;
    for (int part = 0; part < 3; ++part) {
        const int level = ToLong(a[part]);
        Require(level >= 0);
        color |= std::min(level, int{UINT8_MAX}) << (8 * part);
    }
    return color;
}

bool Tristate(Arguments a, std::size_t index, bool preset)
{
    constexpr int UseDefault = -2;
    const int choice = LongOr(a, index, UseDefault);
    return choice == UseDefault ? preset : choice != 0;
}

/// Halves round away from zero, as the number reads in decimal.
QString FixedDigits(double magnitude, int decimals)
{
    const double scale = std::pow(10.0, decimals);
    if (magnitude * scale < 0x1p52)
        magnitude = std::round(QString::number(magnitude * scale, 'g', ExactDigits).toDouble()) / scale;
    return QString::number(magnitude, 'f', decimals);
}

/// The arguments are the number, its decimals, a leading zero, parentheses for a negative one, and grouping.
Value Formatted(Arguments a, double factor, const QString& prefix, const QString& suffix)
{
    constexpr int GroupSize = 3;
    if (a[0].Is(Type::Null))
        Raise(Fault::TypeMismatch);
    const double number = CheckedReal(ToDouble(a[0]) * factor);
    const int decimals = LongOr(a, 1, -1);
    Require(decimals >= -1 && decimals <= UINT8_MAX);
    const QString digits = FixedDigits(std::abs(number), decimals < 0 ? 2 : decimals);
    QString whole = digits.section('.', 0, 0);
    const QString fraction = digits.section('.', 1);
    for (qsizetype at = Tristate(a, 4, true) ? whole.size() - GroupSize : 0; at > 0; at -= GroupSize)
        whole.insert(at, CurrentLocale().Group());
    if (whole == "0" && !fraction.isEmpty() && !Tristate(a, 2, true))
        whole.clear();
    const QString text = prefix + whole + (fraction.isEmpty() ? "" : CurrentLocale().Decimal() + fraction) + suffix;
    if (number >= 0 || digits.toDouble() == 0)
        return text;
    return Tristate(a, 3, false) ? '(' + text + ')' : '-' + text;
}

Value FormatCurrency(Arguments a)
{
    const QLocale& names = CurrentLocale().names;
    const QString symbol = names.currencySymbol();
    return names.toCurrencyString(1).startsWith(symbol) ? Formatted(a, 1, symbol, {})
                                                        : Formatted(a, 1, {}, ' ' + symbol);
}

constexpr Function Functions[] = {
    {"CBool", 1, 1, [](Arguments a) -> Value { return ToBoolean(a[0]); }},
    {"CByte", 1, 1, [](Arguments a) -> Value { return ToByte(a[0]); }},
    {"CInt", 1, 1, [](Arguments a) -> Value { return ToInteger(a[0]); }},
    {"CLng", 1, 1, [](Arguments a) -> Value { return ToLong(a[0]); }},
    {"CSng", 1, 1, [](Arguments a) -> Value { return ToSingle(a[0]); }},
    {"CDbl", 1, 1, [](Arguments a) -> Value { return ToDouble(a[0]); }},
    {"CCur", 1, 1, [](Arguments a) { return Value::Currency(ToCurrency(a[0])); }},
    {"Hex", 1, 1, [](Arguments a) { return InRadix(a[0], 16); }, OnNull::GiveNull},
    {"Oct", 1, 1, [](Arguments a) { return InRadix(a[0], 8); }, OnNull::GiveNull},
    {"Int", 1, 1, [](Arguments a) { return RoundedAs(a[0], [](double x) { return std::floor(x); }); }},
    {"Fix", 1, 1, [](Arguments a) { return RoundedAs(a[0], [](double x) { return std::trunc(x); }); }},
    {"Round", 1, 2, Round},
    {"Abs", 1, 1, Abs, OnNull::GiveNull},
    {"Sgn", 1, 1, Sgn},
    {"Sqr", 1, 1, Sqr},
    {"Log", 1, 1, Log},
    {"Exp", 1, 1, [](Arguments a) -> Value { return CheckedReal(std::exp(ToDouble(a[0]))); }},
    {"Sin", 1, 1, [](Arguments a) -> Value { return std::sin(ToDouble(a[0])); }},
    {"Cos", 1, 1, [](Arguments a) -> Value { return std::cos(ToDouble(a[0])); }},
    {"Tan", 1, 1, [](Arguments a) -> Value { return std::tan(ToDouble(a[0])); }},
    {"Atn", 1, 1, [](Arguments a) -> Value { return std::atan(ToDouble(a[0])); }},
    {"Rnd", 0, 1, Rnd},
    {"Randomize", 0, 1, Randomize},
    {"RGB", 3, 3, Rgb},
    {"FormatNumber", 1, 5, [](Arguments a) { return Formatted(a, 1, {}, {}); }},
    {"FormatPercent", 1, 5, [](Arguments a) { return Formatted(a, 100, {}, "%"); }},
    {"FormatCurrency", 1, 5, FormatCurrency},
};

} // namespace

std::span<const Function> NumberFunctions()
{
    return Functions;
}

} // namespace vbs
