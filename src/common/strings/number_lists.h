#pragma once

// Lists of numbers and their texts, such as "1,3,5-9". Any thread.

#include <QString>

#include <algorithm>
#include <climits>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

/// Every value plus `offset`, separated by commas.
QString JoinIntList(std::span<const int> list, int offset = 0);
QString JoinUIntList(std::span<const unsigned> list, int offset = 0);
/// Runs of three or more as ranges: "1-3,5".
QString JoinIntRanges(std::span<const int> list, bool twoDigits = false);
QString JoinUIntRanges(std::span<const unsigned> list, bool twoDigits = false);

/// A list never grows beyond this, whatever ranges its text names.
inline constexpr std::size_t MaxParsedListSize = 1'000'000;

/// Every number of the text plus `offset`, as far as the sum lies within `min` and `max`.
std::vector<int> ParseIntList(QStringView text, int offset = 0, int max = INT_MAX, int min = 0);
std::vector<unsigned> ParseUIntList(QStringView text, int offset = 0, int max = INT_MAX, int min = 0);

/// The 1-based numbers of the bytes that are not 0.
std::vector<unsigned> NonZeroByteIndices(std::span<const std::uint8_t> bytes);
/// Tells whether the target was different.
bool CopyUIntArrayIfChanged(const std::vector<unsigned>& source, std::vector<unsigned>& target);

/// False when the value is in the list already. With `sorted` it goes before the first greater one.
bool AddUniqueInt(std::vector<int>& list, int value, bool sorted = false);
bool AddUniqueUInt(std::vector<unsigned>& list, unsigned value, bool sorted = false);

template <typename T>
bool AddUniquePointer(std::vector<T*>& list, T* pointer)
{
    if (std::ranges::find(list, pointer) != list.end())
        return false;
    list.push_back(pointer);
    return true;
}

struct RangeListOptions {
    bool zeroBased = false;
    bool unselect = false;
    /// Optional: turns every piece into its number, or 0 when it names nothing.
    std::function<int(const QString& piece)> numberOfName = {};
    /// Optional: told of each piece that numberOfName did not know, for the caller's "Syntax error!" box.
    std::function<void(const QString& piece)> onUnknownName = {};
};

/// Sets the bytes of the lines that a text such as "1-3,5" names to 1, or to 0 for `unselect`. The selection grows
/// to `lineCount` if it is shorter. Tells whether an item was applied.
bool ParseRangeList(QStringView text, std::vector<std::uint8_t>& selection, int lineCount,
                    const RangeListOptions& options = {});
