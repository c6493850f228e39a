#pragma once

// Byte arrays as bit sets: bit n is bit n % 8 of byte n / 8. Bits outside the buffer read as clear and are never
// written. Any thread.

#include <climits>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

using BitBuffer = std::vector<std::uint8_t>;

constexpr std::size_t BitBufferSize(int bitCount)
{
    return bitCount > 0 ? (static_cast<std::size_t>(bitCount) + CHAR_BIT - 1) / CHAR_BIT : 0;
}

BitBuffer AllocBitBuffer(int bitCount, bool allSet = false);

inline bool TestBit(std::span<const std::uint8_t> bits, int bit)
{
    const auto index = static_cast<std::size_t>(bit) / CHAR_BIT;
    return index < bits.size() && (bits[index] >> (bit % CHAR_BIT) & 1) != 0;
}

/// Bits from `limit` on are left alone; -1 is no limit.
void SetBit(std::span<std::uint8_t> bits, int bit, bool value = true, int limit = -1);
void ClearBit(std::span<std::uint8_t> bits, int bit);
void SetAllBits(std::span<std::uint8_t> bits, int bitCount);
void ClearAllBits(std::span<std::uint8_t> bits, int bitCount);
/// Copies whole bytes.
void CopyBitBuffer(std::span<std::uint8_t> target, std::span<const std::uint8_t> source, int bitCount);
void OrBitBuffer(std::span<std::uint8_t> target, std::span<const std::uint8_t> source, int bitCount);

/// `offset` + n for every set bit n.
std::vector<int> BitsToIntList(std::span<const std::uint8_t> bits, int bitCount, int offset = 0);
/// Sets bit `offset` + n to `value` for every n of the list.
void IntListToBits(std::span<const int> list, std::span<std::uint8_t> bits, int offset = 0, bool value = true);

/// Swaps the byte order of a field. The two may be the same buffer, but must not overlap otherwise.
void ReverseBytes(const void* source, void* target, std::size_t count);

/// Bit k is set when the k-th argument is not zero.
template <typename... T>
requires(sizeof...(T) <= 16) constexpr std::uint16_t PackFlags16(const T&... flags)
{
    unsigned word = 0;
    unsigned bit = 0;
    ((word |= (flags ? 1u : 0u) << bit++), ...);
    return static_cast<std::uint16_t>(word);
}

template <typename... T>
requires(sizeof...(T) <= 16) constexpr void UnpackFlags16(std::uint16_t word, T&... flags)
{
    unsigned bit = 0;
    ((flags = static_cast<T>(word >> bit++ & 1)), ...);
}
