#pragma once

#include "features/vbscript/values/value.h"

#include <optional>

namespace vbs {

// A whole result that outgrows its subtype moves on to the next: Byte, Integer, Long, Double. Null spreads.
Value Add(const Value& left, const Value& right);
Value Subtract(const Value& left, const Value& right);
Value Multiply(const Value& left, const Value& right);
Value Divide(const Value& left, const Value& right);
Value DivideWhole(const Value& left, const Value& right);
Value Modulo(const Value& left, const Value& right);
Value Power(const Value& left, const Value& right);
Value Negate(const Value& value);
Value Concatenate(const Value& left, const Value& right);

Value Not(const Value& value);
Value And(const Value& left, const Value& right);
Value Or(const Value& left, const Value& right);
Value Xor(const Value& left, const Value& right);
Value Eqv(const Value& left, const Value& right);
Value Imp(const Value& left, const Value& right);
Value IsSameObject(const Value& left, const Value& right);

/// Which operands are written out in the script. A string and a number are compared as the literal among them says;
/// without one, every number is less than every string.
struct Literals {
    bool left = false;
    bool right = false;
};

/// Below, at or above 0; nothing when one is Null.
std::optional<int> Compare(const Value& left, const Value& right, Literals literals = {});

} // namespace vbs
