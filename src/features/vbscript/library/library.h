#pragma once

#include "features/vbscript/values/value.h"

#include <optional>

// The built-in functions and constants.

namespace vbs {

/// What a function does with a first argument that is Null.
enum class OnNull {
    Call,
    GiveNull,
};

struct Function {
    const char* name;
    int fewest; ///< arguments
    int most;
    Value (*call)(Arguments);
    OnNull onNull = OnNull::Call;
};

inline constexpr int AnyNumber = INT32_MAX;

// By the name in lower case.
const Function* FindFunction(const QString& key);
std::optional<Value> FindConstant(const QString& key);

Value CallFunction(const Function& function, Arguments arguments);

/// Raises "Invalid procedure call or argument" unless it holds.
void Require(bool condition);

// One file each.
std::span<const Function> NumberFunctions();
std::span<const Function> StringFunctions();
std::span<const Function> DateFunctions();
std::span<const Function> SystemFunctions();

} // namespace vbs
