#pragma once

// The binary answer of the recorders: "EB", two bytes, the number of bytes that follow as a big-endian 32-bit number,
// and those bytes. What lies in them differs by family. Any thread.

#include "common/binary_io.h"
#include "common/numbers/value_status.h"
#include "common/time/time_value.h"

#include <QByteArray>

#include <algorithm>
#include <array>
#include <optional>

inline constexpr int RecorderBlockHeadSize = 8;

enum class RecorderBlockState {
    Incomplete,
    Complete,
    Refused, ///< An "E1" or "E2" line came in its place.
    Garbled, ///< It begins otherwise, or claims more than `longest` bytes.
};

/// For a poll step.
RecorderBlockState JudgeRecorderBlock(QByteArrayView received, qsizetype longest);
/// The whole length that a head announces. The top bit of the number is no part of it.
qsizetype RecorderBlockSize(QByteArrayView head);
/// Waits for a whole block, head included, from the open device. Nothing for any other answer, which is discarded;
/// `refused` tells whether that was a refusal.
std::optional<QByteArray> ReadRecorderBlock(int index, qsizetype longest, bool* refused = nullptr);

/// Reads the fields of a block one after another. Past the end it gives zeros and becomes false.
class RecorderBlockReader {
public:
    explicit RecorderBlockReader(QByteArrayView bytes, std::endian order = std::endian::big)
        : m_rest(bytes), m_order(order)
    {
    }

    /// Bit 7 of a block's flag byte says little-endian.
    static std::endian OrderOf(char flags) { return flags & 0x80 ? std::endian::little : std::endian::big; }

    explicit operator bool() const { return !m_overrun; }
    qsizetype Remaining() const { return m_rest.size(); }
    void Skip(qsizetype count) { Take(count); }
    /// Empty past the end.
    QByteArrayView Take(qsizetype count);

    template <BinaryField T>
    T Get()
    {
        return Get<T>(m_order);
    }
    template <BinaryField T>
    T Get(std::endian order)
    {
        std::array<char, sizeof(T)> bytes{};
        std::ranges::copy(Take(sizeof(T)), bytes.begin());
        if (order == std::endian::big)
            std::ranges::reverse(bytes);
        return LoadLe<T>(bytes.data());
    }
    /// Eight bytes: year, month, day, hour, minute, second and, big-endian, the milliseconds, which are passed over
    /// without `withMilliseconds`. Nothing for a date that does not exist.
    std::optional<TimeValue> GetTime(bool withMilliseconds = true);

private:
    QByteArrayView m_rest;
    std::endian m_order;
    bool m_overrun = false;
};

/// The program's code for the low four bits of a recorder's alarm code.
std::uint16_t MapRecorderAlarmCode(int code);
/// The alarm word of a scan record from the recorder's codes of the four levels.
std::uint16_t MakeAlarmWord(int first, int second, int third, int fourth);
/// The same from four nibbles, the first level in the lowest.
std::uint16_t MapAlarmNibbles(std::uint16_t nibbles);

/// The raw values that stand for overflow, underflow and errors.
ValueStatus RecorderValueStatus16(std::uint16_t raw);
ValueStatus RecorderValueStatus32(std::uint32_t raw);

/// How many scans of the instrument cover `span` seconds: at least one, and none lost to a rounding error.
int CountScansInSpan(double span, double scanInterval, int most);
