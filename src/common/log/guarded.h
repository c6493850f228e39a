#pragma once

#include <type_traits>

/// Writes the operation's name to the program log and the exception's own text to the trace.
/// Only inside a catch block.
void LogCaughtException(const char* operation) noexcept;

/// Runs `body` and gives its result. When it throws, the operation's name is logged and the result is `failure`.
template <typename Body>
std::invoke_result_t<Body> Guarded(const char* operation, Body&& body, std::invoke_result_t<Body> failure)
{
    try {
        return body();
    } catch (...) {
        LogCaughtException(operation);
        return failure;
    }
}

/// The same with false, 0 or an empty value for a failure. A body without result gives true when it ran through.
template <typename Body>
auto Guarded(const char* operation, Body&& body)
{
    if constexpr (std::is_void_v<std::invoke_result_t<Body>>) {
        const auto runThrough = [&body] {
            body();
            return true;
        };
        return Guarded(operation, runThrough, false);
    } else {
        // Not passed on as `failure`: g++ 12 warns about an empty std::optional there when it optimises.
        try {
            return body();
        } catch (...) {
            LogCaughtException(operation);
            return std::invoke_result_t<Body>{};
        }
    }
}
