#include "features/vbscript/values/operators.h"

#include "features/vbscript/values/conversions.h"
#include "features/vbscript/values/dates.h"

#include <cfloat>
#include <cmath>
#include <functional>

namespace vbs {

namespace {

__extension__ using Wide = __int128;

bool IsWhole(const Value& value)
{
    return value.Is(Type::Long) || value.Is(Type::Integer);
}

bool Either(const Value& left, const Value& right, Type type)
{
    return left.Is(type) || right.Is(type);
}

/// In the smallest subtype from `type` on that holds it.
Value Fitted(std::int64_t number, Type type)
{
    if (type == Type::Byte && std::in_range<std::uint8_t>(number))
        return static_cast<std::uint8_t>(number);
    if (type != Type::Long && std::in_range<std::int16_t>(number))
        return static_cast<std::int16_t>(number);
    if (std::in_range<int>(number))
        return static_cast<int>(number);
    return static_cast<double>(number);
}

Value FittedSingle(double number)
{
    return std::abs(number) <= FLT_MAX ? Value(static_cast<float>(number)) : Value(CheckedReal(number));
}

Value FittedCurrency(Wide amount)
{
    if (amount > INT64_MAX || amount < INT64_MIN)
        Raise(Fault::Overflow);
    return Value::Currency(static_cast<std::int64_t>(amount));
}

/// The subtype in which two plain values that are not Null are combined.
Type CommonType(const Value& left, const Value& right)
{
    if (Either(left, right, Type::Array) || Either(left, right, Type::Missing))
        Raise(Fault::TypeMismatch);
    for (const Type type : {Type::Date, Type::Currency, Type::Double}) {
        if (Either(left, right, type))
            return type;
    }
    if (Either(left, right, Type::String))
        return Type::Double;
    if (Either(left, right, Type::Single))
        return Either(left, right, Type::Long) ? Type::Double : Type::Single;
    if (Either(left, right, Type::Long))
        return Type::Long;
    const bool wider = Either(left, right, Type::Integer) || Either(left, right, Type::Boolean);
    return Either(left, right, Type::Byte) && !wider ? Type::Byte : Type::Integer;
}

bool IsWholeType(Type type)
{
    return type == Type::Byte || type == Type::Integer || type == Type::Long;
}

/// For the operators that work on whole numbers only.
Type CommonWholeType(const Value& left, const Value& right)
{
    const Type type = CommonType(left, right);
    return IsWholeType(type) ? type : Type::Long;
}

/// Resolves objects and Null, and leaves the rest to `combine`.
template <class Combine>
Value OnPlain(const Value& left, const Value& right, Combine combine)
{
    if (Either(left, right, Type::Object)) {
        const Value plainLeft = ToPlain(left);
        return OnPlain(plainLeft, ToPlain(right), combine);
    }
    return Either(left, right, Type::Null) ? Value::Null() : combine(left, right);
}

template <class Operation>
Value Calculate(const Value& left, const Value& right, Type type, Operation operation)
{
    if (IsWholeType(type))
        return Fitted(operation(std::int64_t{ToLong(left)}, std::int64_t{ToLong(right)}), type);
    if (type == Type::Currency)
        return FittedCurrency(operation(Wide{ToCurrency(left)}, Wide{ToCurrency(right)}));
    const double result = operation(ToDouble(left), ToDouble(right));
    return type == Type::Date     ? Value::Date(CheckedDate(result))
           : type == Type::Single ? FittedSingle(result)
                                  : Value(CheckedReal(result));
}

/// The cases that loops spend their time in come first.
template <class Operation, class Otherwise>
Value Arithmetic(const Value& left, const Value& right, Operation operation, Otherwise otherwise)
{
    if (IsWhole(left) && IsWhole(right))
        return Fitted(operation(left.Whole(), right.Whole()), std::max(left.GetType(), right.GetType()));
    if (left.Is(Type::Double) && right.Is(Type::Double))
        return CheckedReal(operation(left.Real(), right.Real()));
    if ((left.Is(Type::Double) && IsWhole(right)) || (IsWhole(left) && right.Is(Type::Double)))
        return CheckedReal(operation(ToDouble(left), ToDouble(right)));
    return OnPlain(left, right, otherwise);
}

Value MultiplyCurrency(const Value& left, const Value& right)
{
    const Wide product = Wide{ToCurrency(left)} * ToCurrency(right);
    const Wide amount = product / CurrencyScale;
    const int twiceRest = 2 * std::abs(static_cast<int>(product % CurrencyScale));
    const bool away = twiceRest > CurrencyScale || (twiceRest == CurrencyScale && amount % 2 != 0);
    return FittedCurrency(away ? amount + (product < 0 ? -1 : 1) : amount);
}

template <class Operation>
Value WholeDivision(const Value& left, const Value& right, Operation operation)
{
    return OnPlain(left, right, [&](const Value& a, const Value& b) {
        const Type type = IsWhole(a) && IsWhole(b) ? std::max(a.GetType(), b.GetType()) : CommonWholeType(a, b);
        const std::int64_t dividend = ToLong(a);
        const std::int64_t divisor = ToLong(b);
        if (divisor == 0)
            Raise(Fault::DivisionByZero);
        return Fitted(operation(dividend, divisor), type);
    });
}

/// "True" and "False" count as truth values.
Value AsLogical(const Value& value)
{
    Value plain = ToPlain(value);
    return plain.Is(Type::String) && !ParseNumber(plain.Text()) ? Value(ToBoolean(plain)) : plain;
}

/// Null is "not known": the result is known only if it is the same whatever Null stands for.
template <class Operation>
Value Bitwise(const Value& left, const Value& right, Operation operation)
{
    if (left.Is(Type::Boolean) && right.Is(Type::Boolean))
        return operation(left.Whole(), right.Whole()) != 0;
    const Value a = AsLogical(left);
    const Value b = AsLogical(right);
    if (Either(a, b, Type::Null)) {
        const auto assuming = [&](bool truth) {
            return Bitwise(a.Is(Type::Null) ? Value(truth) : a, b.Is(Type::Null) ? Value(truth) : b, operation);
        };
        const Value result = assuming(false);
        return a.GetType() != b.GetType() && result.IsIdentical(assuming(true)) ? result : Value::Null();
    }
    const std::int64_t bits = operation(std::int64_t{ToLong(a)}, std::int64_t{ToLong(b)});
    if (a.Is(Type::Boolean) && b.Is(Type::Boolean))
        return bits != 0;
    const Type type = CommonWholeType(a, b);
    return Fitted(type == Type::Byte ? bits & UINT8_MAX : bits, type);
}

template <class Number>
int Order(Number left, Number right)
{
    return (left > right) - (left < right);
}

int CompareTextWithOther(const Value& text, const Value& other, bool textIsLiteral, bool otherIsLiteral)
{
    if (other.Is(Type::Empty))
        return text.Text().isEmpty() ? 0 : 1;
    if (!textIsLiteral && !otherIsLiteral)
        return 1;
    if (other.Is(Type::Date)) {
        if (const std::optional<double> date = ParseDate(text.Text()))
            return Order(*date, other.Real());
    }
    if (other.Is(Type::Boolean) && otherIsLiteral && ParseNumber(text.Text()))
        return Order(ToDouble(text), ToDouble(other));
    if (!otherIsLiteral || other.Is(Type::Boolean))
        return text.Text().compare(ToText(other));
    return Order(ToDouble(text), ToDouble(other));
}

} // namespace

Value Add(const Value& left, const Value& right)
{
    return Arithmetic(left, right, std::plus(), [](const Value& a, const Value& b) {
        if (Either(a, b, Type::String) && (a.GetType() == b.GetType() || Either(a, b, Type::Empty)))
            return Concatenate(a, b);
        return Calculate(a, b, CommonType(a, b), std::plus());
    });
}

Value Subtract(const Value& left, const Value& right)
{
    return Arithmetic(left, right, std::minus(), [](const Value& a, const Value& b) {
        return Calculate(a, b, a.Is(Type::Date) && b.Is(Type::Date) ? Type::Double : CommonType(a, b), std::minus());
    });
}

Value Multiply(const Value& left, const Value& right)
{
    return Arithmetic(left, right, std::multiplies(), [](const Value& a, const Value& b) {
        const Type type = CommonType(a, b);
        const bool hasReal = Either(a, b, Type::Double) || Either(a, b, Type::Single) || Either(a, b, Type::String);
        if (type == Type::Currency && !hasReal)
            return MultiplyCurrency(a, b);
        return Calculate(a, b, type == Type::Date || type == Type::Currency ? Type::Double : type, std::multiplies());
    });
}

Value Divide(const Value& left, const Value& right)
{
    return OnPlain(left, right, [](const Value& a, const Value& b) {
        const double dividend = ToDouble(a);
        const double divisor = ToDouble(b);
        if (divisor == 0)
            Raise(dividend == 0 ? Fault::Overflow : Fault::DivisionByZero);
        const bool single = Either(a, b, Type::Single) && CommonType(a, b) == Type::Single;
        return single ? FittedSingle(dividend / divisor) : Value(CheckedReal(dividend / divisor));
    });
}

Value DivideWhole(const Value& left, const Value& right)
{
    return WholeDivision(left, right, std::divides());
}

Value Modulo(const Value& left, const Value& right)
{
    return WholeDivision(left, right, std::modulus());
}

Value Power(const Value& left, const Value& right)
{
    return OnPlain(left, right, [](const Value& a, const Value& b) {
        const double base = ToDouble(a);
        const double result = std::pow(base, ToDouble(b));
        if (std::isnan(result) || (base == 0 && std::isinf(result)))
            Raise(Fault::InvalidArgument);
        return Value(CheckedReal(result));
    });
}

Value Negate(const Value& value)
{
    return Subtract(std::int16_t{0}, value);
}

Value Concatenate(const Value& left, const Value& right)
{
    if (Either(left, right, Type::Object)) {
        const Value plainLeft = ToPlain(left);
        return Concatenate(plainLeft, ToPlain(right));
    }
    if (Either(left, right, Type::Null))
        return left.GetType() == right.GetType() ? left : ToString(left.Is(Type::Null) ? right : left);
    const auto isOdd = [](const Value& value) { return value.Is(Type::String) && value.AsString().oddBytes; };
    if (isOdd(left) || isOdd(right))
        return Value::FromBytes(ToString(left).Bytes() + ToString(right).Bytes());
    return ToText(left) + ToText(right);
}

Value Not(const Value& value)
{
    return Bitwise(value, value.Is(Type::Byte) ? value : Value(false), [](auto a, auto) { return ~a; });
}

Value And(const Value& left, const Value& right)
{
    return Bitwise(left, right, std::bit_and());
}

Value Or(const Value& left, const Value& right)
{
    return Bitwise(left, right, std::bit_or());
}

Value Xor(const Value& left, const Value& right)
{
    return Bitwise(left, right, std::bit_xor());
}

Value Eqv(const Value& left, const Value& right)
{
    return Bitwise(left, right, [](auto a, auto b) { return ~(a ^ b); });
}

Value Imp(const Value& left, const Value& right)
{
    return Bitwise(left, right, [](auto a, auto b) { return ~a | b; });
}

Value IsSameObject(const Value& left, const Value& right)
{
    if (!left.Is(Type::Object) || !right.Is(Type::Object))
        Raise(Fault::ObjectRequired);
    return left.AsObject() == right.AsObject();
}

std::optional<int> Compare(const Value& left, const Value& right, Literals literals)
{
    if (IsWhole(left) && IsWhole(right))
        return Order(left.Whole(), right.Whole());
    if (left.Is(Type::Double) && (right.Is(Type::Double) || IsWhole(right)))
        return Order(left.Real(), ToDouble(right));
    if (Either(left, right, Type::Object)) {
        const Value plainLeft = ToPlain(left);
        return Compare(plainLeft, ToPlain(right), literals);
    }
    if (Either(left, right, Type::Null))
        return std::nullopt;
    const Type type = CommonType(left, right);
    if (left.Is(Type::String) && right.Is(Type::String))
        return left.Text().compare(right.Text());
    if (left.Is(Type::String))
        return CompareTextWithOther(left, right, literals.left, literals.right);
    if (right.Is(Type::String))
        return -CompareTextWithOther(right, left, literals.right, literals.left);
    if (left.Is(Type::Currency) && right.Is(Type::Currency))
        return Order(left.Whole(), right.Whole());
    const double a = ToDouble(left);
    const double b = ToDouble(right);
    // A Single is compared at its own precision, so that CSng(0.1) equals 0.1.
    if (type == Type::Double && Either(left, right, Type::Single) && Either(left, right, Type::Double) &&
        std::max(std::abs(a), std::abs(b)) <= FLT_MAX)
        return Order(static_cast<float>(a), static_cast<float>(b));
    return Order(a, b);
}

} // namespace vbs
