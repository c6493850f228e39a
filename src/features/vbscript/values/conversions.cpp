#include "features/vbscript/values/conversions.h"

#include "features/vbscript/values/dates.h"
#include "features/vbscript/values/locale.h"

#include <QRegularExpression>

#include <cfloat>
#include <cmath>
#include <limits>

namespace vbs {

namespace {

constexpr int SingleDigits = 7;
constexpr int DoubleDigits = 15;

template <class Whole>
Whole Rounded(double number)
{
    const double rounded = std::nearbyint(number);
    if (!(rounded >= std::numeric_limits<Whole>::min() && rounded <= std::numeric_limits<Whole>::max()))
        Raise(Fault::Overflow);
    return static_cast<Whole>(rounded);
}

/// Numbers below 1 are written out as long as their digits fit: 1/30 is 3.33333333333333E-02.
QString RealText(double number, int digits)
{
    QString text = QString::number(number == 0 ? 0 : number, 'G', digits);
    if (number != 0 && std::abs(number) < 1) {
        text = QString::number(number, 'E', digits - 1);
        const qsizetype mark = text.indexOf("E-");
        QString mantissa = text.left(mark);
        while (mantissa.endsWith('0'))
            mantissa.chop(1);
        const auto fraction = static_cast<int>(mantissa.size() - mantissa.indexOf('.') - 1);
        const int decimals = fraction + text.mid(mark + 2).toInt();
        text = decimals <= digits ? QString::number(number, 'f', decimals)
                                  : mantissa.chopped(fraction == 0) + text.mid(mark);
    }
    return text.replace('.', CurrentLocale().Decimal());
}

QString CurrencyText(std::int64_t amount)
{
    QString fraction = QString::number(CurrencyScale + std::abs(amount % CurrencyScale)).mid(1);
    while (fraction.endsWith('0'))
        fraction.chop(1);
    const QString whole = (amount < 0 ? "-" : "") + QString::number(std::abs(amount / CurrencyScale));
    return fraction.isEmpty() ? whole : whole + CurrentLocale().Decimal() + fraction;
}

std::optional<double> ParseRadixNumber(const QString& text)
{
    bool ok = false;
    const QChar mark = text.size() > 2 ? text[1].toUpper() : QChar();
    const uint bits = text.mid(2).chopped(text.endsWith('&')).toUInt(&ok, mark == 'H' ? 16 : 8);
    return ok && (mark == 'H' || mark == 'O') ? std::optional<double>(static_cast<int>(bits)) : std::nullopt;
}

} // namespace

Value ToPlain(const Value& value)
{
    constexpr int LongestChain = 100;
    Value plain = value;
    for (int step = 0; plain.Is(Type::Object); ++step) {
        if (!plain.AsObject())
            Raise(Fault::ObjectNotSet);
        if (step == LongestChain)
            Raise(Fault::OutOfStackSpace);
        plain = plain.AsObject()->Invoke({}, Access::Get, {});
    }
    return plain;
}

Object& ToObject(const Value& value, const QString& name)
{
    if (!value.Is(Type::Object))
        Raise(Fault::ObjectRequired, name);
    if (!value.AsObject())
        Raise(Fault::ObjectNotSet, name);
    return *value.AsObject();
}

std::optional<double> ParseNumber(const QString& text)
{
    static const QRegularExpression form(R"(^(\d+\.?\d*|\.\d+)(e[-+]?\d+)?$)");
    QString digits = text.trimmed().toLower();
    if (digits.startsWith('&'))
        return ParseRadixNumber(digits);
    const Locale& locale = CurrentLocale();
    digits = digits.remove(locale.names.currencySymbol()).trimmed();
    bool negative = digits.startsWith('(') && digits.endsWith(')');
    if (negative) {
        digits = digits.mid(1).chopped(1);
    } else if (digits.startsWith('-') || digits.startsWith('+')) {
        negative = digits.front() == '-';
        digits = digits.mid(1).trimmed();
    } else if (digits.endsWith('-') || digits.endsWith('+')) {
        negative = digits.back() == '-';
        digits.chop(1);
    }
    if (digits.startsWith(locale.Group()))
        return std::nullopt;
    digits.remove(locale.Group()).replace(locale.Decimal(), '.').replace('d', 'e');
    if (!form.match(digits).hasMatch())
        return std::nullopt;
    return negative ? -digits.toDouble() : digits.toDouble();
}

double CheckedReal(double number)
{
    if (!std::isfinite(number))
        Raise(Fault::Overflow);
    return number;
}

double ToDouble(const Value& value)
{
    switch (value.GetType()) {
    case Type::Empty:
        return 0;
    case Type::Null:
        Raise(Fault::InvalidUseOfNull);
    case Type::Boolean:
    case Type::Byte:
    case Type::Integer:
    case Type::Long:
        return static_cast<double>(value.Whole());
    case Type::Single:
    case Type::Double:
    case Type::Date:
        return value.Real();
    case Type::Currency:
        return static_cast<double>(value.Whole()) / CurrencyScale;
    case Type::String:
        if (const std::optional<double> number = ParseNumber(value.Text()))
            return CheckedReal(*number);
        Raise(Fault::TypeMismatch, "[string: \"" + value.Text().left(DoubleDigits) + "\"]");
    case Type::Object:
        return ToDouble(ToPlain(value));
    default:
        Raise(Fault::TypeMismatch);
    }
}

bool ToBoolean(const Value& value)
{
    if (value.Is(Type::Boolean))
        return value.Whole() != 0;
    if (value.Is(Type::Object))
        return ToBoolean(ToPlain(value));
    if (value.Is(Type::String)) {
        if (const QString word = value.Text().trimmed().toLower(); word == "true" || word == "false")
            return word == "true";
    }
    return ToDouble(value) != 0;
}

std::uint8_t ToByte(const Value& value)
{
    return value.Is(Type::Boolean) ? static_cast<std::uint8_t>(value.Whole()) : Rounded<std::uint8_t>(ToDouble(value));
}

std::int16_t ToInteger(const Value& value)
{
    const double number = ToDouble(value);
    // "&HFFFF" is -1, as the literal is.
    if (value.Is(Type::String) && number > INT16_MAX && number <= UINT16_MAX && value.Text().trimmed().startsWith('&'))
        return static_cast<std::int16_t>(static_cast<std::uint16_t>(number));
    return Rounded<std::int16_t>(number);
}

int ToLong(const Value& value)
{
    if (value.Is(Type::Integer) || value.Is(Type::Long))
        return static_cast<int>(value.Whole());
    return Rounded<int>(ToDouble(value));
}

float ToSingle(const Value& value)
{
    const double number = ToDouble(value);
    if (std::abs(number) > FLT_MAX)
        Raise(Fault::Overflow);
    return static_cast<float>(number);
}

std::int64_t ToCurrency(const Value& value)
{
    if (value.Is(Type::Currency))
        return value.Whole();
    const double scaled = std::nearbyint(ToDouble(value) * CurrencyScale);
    if (!(std::abs(scaled) < 0x1p63))
        Raise(Fault::Overflow);
    return static_cast<std::int64_t>(scaled);
}

double ToDate(const Value& value)
{
    if (value.Is(Type::Object))
        return ToDate(ToPlain(value));
    const std::optional<double> date = value.Is(Type::String) ? ParseDate(value.Text()) : std::nullopt;
    return date ? *date : CheckedDate(ToDouble(value));
}

QString ToText(const Value& value)
{
    switch (value.GetType()) {
    case Type::Empty:
        return {};
    case Type::Null:
        Raise(Fault::InvalidUseOfNull);
    case Type::Boolean:
        return value.Whole() ? "True" : "False";
    case Type::Byte:
    case Type::Integer:
    case Type::Long:
        return QString::number(value.Whole());
    case Type::Single:
        return RealText(value.Real(), SingleDigits);
    case Type::Double:
        return RealText(value.Real(), DoubleDigits);
    case Type::Currency:
        return CurrencyText(value.Whole());
    case Type::Date:
        return DateText(value.Real());
    case Type::String:
        return value.AsString().oddBytes ? value.Text().chopped(1) : value.Text();
    case Type::Object:
        return ToText(ToPlain(value));
    default:
        Raise(Fault::TypeMismatch);
    }
}

Value ToString(const Value& value)
{
    return value.Is(Type::String) ? value : Value(ToText(value));
}

int VarTypeOf(const Value& value)
{
    constexpr int StringType = 8;
    constexpr int ObjectType = 9;
    constexpr int VariantArrayType = 8204;
    return value.Is(Type::String)   ? StringType
           : value.Is(Type::Object) ? ObjectType
           : value.Is(Type::Array)  ? VariantArrayType
                                    : static_cast<int>(value.GetType());
}

QString TypeNameOf(const Value& value)
{
    using enum Type;
    if (value.Is(Object))
        return value.AsObject() ? value.AsObject()->TypeName() : "Nothing";
    static const std::map<Type, const char*> names{
        {Empty, "Empty"},   {Null, "Null"},         {Integer, "Integer"}, {Long, "Long"},     {Single, "Single"},
        {Double, "Double"}, {Currency, "Currency"}, {Date, "Date"},       {Missing, "Error"}, {Boolean, "Boolean"},
        {Byte, "Byte"},     {String, "String"},     {Array, "Variant()"}};
    return names.at(value.GetType());
}

} // namespace vbs
