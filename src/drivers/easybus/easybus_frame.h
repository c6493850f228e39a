#pragma once

// The frames on an EASYBUS line, and how they carry values and times. A frame consists of blocks of three bytes: two
// that matter, the first of them inverted, and their check byte.

#include "common/time/time_value.h"

#include <QByteArray>
#include <QByteArrayView>

#include <cstdint>
#include <optional>

enum class EasybusCommand : std::uint8_t {
    ReadValue = 0,
    ReadSerialNumber = 12,
    Parameter = 15, ///< An `EasybusCode` follows.
};

enum class EasybusCode : std::uint8_t {
    LoggingState = 32,
    IdText = 144, ///< The first of eight, with two characters each.
    LoggerSwitch = 160,
    MeasurementType = 199,
    Unit = 202,
    ChannelLayout = 208,
    ReadRecords = 224,
    Interval = 225,
    SetInterval = 226,
    LoggerControl = 227,
    RecordCount = 228,
    LoggerConfiguration = 229,
    SelectRecord = 230,
    LoggerTime = 231,
    SetLoggerTime = 232,
    Clock = 233,
    SetClock = 234,
    MemorySize = 237,
    MemoryEnd = 238,
};

inline constexpr int EasybusBlockSize = 3;
/// Of an ordinary reply. Only blocks of logger records are longer.
inline constexpr int LongestEasybusReply = 12;

std::uint8_t EasybusCheckByte(std::uint8_t first, std::uint8_t second);
/// `data` has two bytes for each further block.
QByteArray MakeEasybusFrame(int address, EasybusCommand command, QByteArrayView data = {});

class EasybusReply {
public:
    enum class Kind {
        Incomplete,
        Damaged,
        Refused,
        Data
    };

    EasybusReply() = default;
    /// `longestReply`: the length that the longest of the four length codes stands for.
    explicit EasybusReply(QByteArrayView received, int longestReply = LongestEasybusReply);

    Kind kind = Kind::Incomplete;

    bool IsData() const { return kind == Kind::Data; }
    /// The device has answered, if only to refuse.
    bool IsFrame() const { return kind == Kind::Data || kind == Kind::Refused; }
    int Size() const { return static_cast<int>(m_bytes.size()); }
    /// By its place in the frame; 0 behind its end.
    std::uint8_t Byte(int position) const;
    /// The word of a parameter's reply.
    int Word() const { return Byte(6) << 8 | Byte(7); }
    /// The same with twice the width; nothing in a shorter reply.
    std::optional<std::uint32_t> DoubleWord() const;
    /// The reply to `ReadSerialNumber`.
    QString SerialNumber() const;

private:
    QByteArray m_bytes; ///< With the inversion undone.
};

struct EasybusValue {
    bool isError = false; ///< The device reports a fault, whose number is the value.
    double value = 0;

    static EasybusValue FromWord(int word);
    /// The reply to `ReadValue`, with 16 or 32 bits; nothing when it has none.
    static std::optional<EasybusValue> FromReply(const EasybusReply& reply);
};

// The devices count the seconds since 1997, and keep standard time.
/// Nothing for a time that they cannot have.
std::optional<std::uint32_t> ToEasybusTime(TimeValue time);
/// What their clocks are to show now.
std::optional<std::uint32_t> GetEasybusTime();
TimeValue FromEasybusTime(double seconds);
