#pragma once

#include "features/vbscript/values/value.h"

#include <optional>

// Each raises the script's error when the value does not fit: a type mismatch, an overflow or an invalid use of Null.
// Fractions round to the even neighbour. Texts follow the current locale. An object stands for its default member.

namespace vbs {

Value ToPlain(const Value& value);
/// The name is for the error.
Object& ToObject(const Value& value, const QString& name = {});

bool ToBoolean(const Value& value);
std::uint8_t ToByte(const Value& value);
std::int16_t ToInteger(const Value& value);
int ToLong(const Value& value);
float ToSingle(const Value& value);
double ToDouble(const Value& value);
/// In ten-thousandths.
std::int64_t ToCurrency(const Value& value);
double ToDate(const Value& value);
QString ToText(const Value& value);
/// As ToText, but a string stays the same string, with its odd byte.
Value ToString(const Value& value);

std::optional<double> ParseNumber(const QString& text);
/// Raises an overflow for an infinite result.
double CheckedReal(double number);

int VarTypeOf(const Value& value);
QString TypeNameOf(const Value& value);

inline int LongOr(Arguments arguments, std::size_t index, int preset)
{
    return IsGiven(arguments, index) ? ToLong(arguments[index]) : preset;
}

inline bool BooleanOr(Arguments arguments, std::size_t index, bool preset)
{
    return IsGiven(arguments, index) ? ToBoolean(arguments[index]) : preset;
}

inline QString TextOr(Arguments arguments, std::size_t index, const QString& preset = {})
{
    return IsGiven(arguments, index) ? ToText(arguments[index]) : preset;
}

} // namespace vbs
