#pragma once

#include <cstdint>
#include <string_view>

/// The low four bits of a value's status byte. 7 to 15 count as errors.
enum class ValueStatus : std::uint8_t {
    Valid = 0,
    Error = 1,
    Overflow = 2,
    Underflow = 3,
    NoData = 4,
    MMM = 5,
    Skipped = 6,
};

inline constexpr std::uint8_t ValueStatusMask = 0x0F;

constexpr ValueStatus StatusOf(unsigned statusWord)
{
    return static_cast<ValueStatus>(statusWord & ValueStatusMask);
}

constexpr std::uint8_t StatusByte(ValueStatus status)
{
    return static_cast<std::uint8_t>(status);
}

// clang-format off
constexpr bool IsStatusValid(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::Valid; }
constexpr bool IsStatusOverflow(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::Overflow; }
constexpr bool IsStatusUnderflow(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::Underflow; }
constexpr bool IsStatusNoData(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::NoData; }
constexpr bool IsStatusMMM(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::MMM; }
constexpr bool IsStatusSkipped(unsigned statusWord) { return StatusOf(statusWord) == ValueStatus::Skipped; }
// clang-format on

/// What is printed in place of a value ("**OFL**"); empty for a valid one.
std::string_view ValueStatusText(ValueStatus status);
