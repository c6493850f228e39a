#include "common/numbers/bit_buffer.h"

#include <algorithm>

BitBuffer AllocBitBuffer(int bitCount, bool allSet)
{
    return BitBuffer(BitBufferSize(bitCount), allSet ? UCHAR_MAX : 0);
}

void SetBit(std::span<std::uint8_t> bits, int bit, bool value, int limit)
{
    const auto index = static_cast<std::size_t>(bit) / CHAR_BIT;
    if (index >= bits.size() || static_cast<unsigned>(bit) >= static_cast<unsigned>(limit))
        return;
    const unsigned mask = 1u << bit % CHAR_BIT;
    bits[index] = static_cast<std::uint8_t>(value ? bits[index] | mask : bits[index] & ~mask);
}

void ClearBit(std::span<std::uint8_t> bits, int bit)
{
    SetBit(bits, bit, false);
}

void SetAllBits(std::span<std::uint8_t> bits, int bitCount)
{
    for (int bit = 0; bit < bitCount; ++bit)
        SetBit(bits, bit);
}

void ClearAllBits(std::span<std::uint8_t> bits, int bitCount)
{
    for (int bit = 0; bit < bitCount; ++bit)
        ClearBit(bits, bit);
}

void CopyBitBuffer(std::span<std::uint8_t> target, std::span<const std::uint8_t> source, int bitCount)
{
    std::copy_n(source.begin(), std::min({BitBufferSize(bitCount), source.size(), target.size()}), target.begin());
}

void OrBitBuffer(std::span<std::uint8_t> target, std::span<const std::uint8_t> source, int bitCount)
{
    for (int bit = 0; bit < bitCount; ++bit) {
        if (TestBit(source, bit))
            SetBit(target, bit);
    }
}

std::vector<int> BitsToIntList(std::span<const std::uint8_t> bits, int bitCount, int offset)
{
    std::vector<int> list;
    for (int bit = 0; bit < bitCount; ++bit) {
        if (TestBit(bits, bit))
            list.push_back(offset + bit);
    }
    return list;
}

void IntListToBits(std::span<const int> list, std::span<std::uint8_t> bits, int offset, bool value)
{
    for (const int number : list)
        SetBit(bits, offset + number, value);
}

void ReverseBytes(const void* source, void* target, std::size_t count)
{
    const auto* from = static_cast<const std::byte*>(source);
    auto* to = static_cast<std::byte*>(target);
    if (from == to)
        std::reverse(to, to + count);
    else
        std::reverse_copy(from, from + count, to);
}
