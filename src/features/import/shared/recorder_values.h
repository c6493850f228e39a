#pragma once

// How recorders code values, channels and times. Any thread.

#include "common/time/time_value.h"
#include "engine/devices/table/device_scaling.h"
#include "engine/project/import/import_channels.h"
#include "engine/project/model/channels/channel_value.h"

#include <cmath>

using ImportChannels = std::vector<ImportChannelInfo>;

// The raw numbers at both ends of the scale stand for faults, overflows and skipped channels.

constexpr bool IsReservedSample(std::int16_t raw)
{
    return static_cast<std::uint16_t>(raw) >= 0x7C7D && static_cast<std::uint16_t>(raw) <= 0x8181;
}

constexpr bool IsReservedSample(std::int32_t raw)
{
    return static_cast<std::uint32_t>(raw) >= 0x7C7C7C7D && static_cast<std::uint32_t>(raw) <= 0x81818181;
}

/// A file whose scale has no width gives no numbers.
inline ScanChannelInfo MakeCell(float value, bool isError = false)
{
    return ScanChannelInfo::WithStatus(isError || !std::isfinite(value) ? ValueStatus::Error : ValueStatus::Valid,
                                       value);
}

inline constexpr ScanChannelInfo EmptyCell = ScanChannelInfo::WithStatus(ValueStatus::NoData);

/// A reserved number keeps its quotient.
template <class Raw>
constexpr ScanChannelInfo DivideSample(Raw raw, float divisor)
{
    return MakeCell(static_cast<float>(raw) / divisor, IsReservedSample(raw));
}

/// Sets the decimals and the divisor that belongs to them.
void SetDecimals(ImportChannelInfo& channel, int decimals);
void SetExactRange(ImportChannelInfo& channel, double low, double high);
/// The value of a logarithmic channel for its place in the span; any other channel's value stays.
float ApplyDecades(const ImportChannelInfo& channel, float value);

/// The value stays when the two input points are equal.
float ApplyScaling(const DeviceScalingInfo& scaling, float value);
/// Those of the first configured device of this type and serial number, as the points (X1, Y1) and (X2, Y2) of a line.
std::vector<DeviceScalingInfo> FindDeviceScalings(DeviceType type, const QString& serialNumber);
/// Null when the channel has none, or one that changes nothing.
const DeviceScalingInfo* FindChannelScaling(const std::vector<DeviceScalingInfo>& scalings, const QString& channelName);

enum class LeadingZeros {
    Drop,
    Keep
};
/// "CH001" is "1"; a designation without "CH" gives the number of the channel with this index.
QString NameFromDesignation(QString designation, int index, LeadingZeros zeros = LeadingZeros::Drop);

/// For the degree sign some recorders have '^', others this letter.
inline constexpr char16_t OldDegreeSign = 0xE1;
[[nodiscard]] QString WithDegreeSign(QString unit, char16_t standIn);

enum class PairLabel {
    Tag,     ///< "Min " and "Max " before the tag
    Comment, ///< "Min" and "Max" as the comment, unless the channel has one of its own
};
/// Makes two channels of each: its minimum, then its maximum.
ImportChannels PairMinMax(const ImportChannels& channels, PairLabel label);

/// Throws for a date that has no value.
TimeValue RequireTime(const TimeFields& fields);
/// Day, month, year, hour, minute and second, with any one character between them.
std::optional<TimeValue> ParseDayFirstTime(QByteArrayView text);

/// Turns a recorder's standard time into the program's. One thread.
class RecorderClock {
public:
    RecorderClock(double offsetSeconds, bool followsSummerTime) : m_offset(offsetSeconds), m_shifts(followsSummerTime)
    {
    }
    /// For seconds since 1970 UTC, in the computer's zone.
    static RecorderClock ForUtc(bool followsSummerTime);

    TimeValue Unshifted(double seconds, int milliseconds = 0) const;
    TimeValue At(double seconds, int milliseconds = 0) const;

private:
    double m_offset;
    bool m_shifts;
    // Clocks change on the minute, and asking for every scan would take longer than converting it.
    mutable double m_minute = -1;
    mutable double m_shift = 0;
};

inline constexpr double MillisecondsInSecond = 1000;
inline constexpr double EighthOfSecond = 0.125;
