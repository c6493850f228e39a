#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <variant>
#include <vector>

/// Calls a function of a user's library whose arguments are known only at run time. Any thread.
namespace platform {

/// A structure passed by value. Its members must be integers or pointers.
using StructureBytes = std::vector<std::byte>;
using CallArgument = std::variant<std::int32_t, std::int64_t, float, double, void*, StructureBytes>;

enum class CallResult {
    Integer,
    Float,
    Double,
    Structure
};

/// Gives the integer result, or the bits of a float or double result. A structure result fills `structure`, whose
/// size must be that of the structure. Nothing when the call cannot be set up.
std::optional<std::int64_t> CallWithArguments(void* function, std::span<const CallArgument> arguments,
                                              CallResult result = CallResult::Integer,
                                              std::span<std::byte> structure = {});

} // namespace platform
