#include "features/import/shared/recorder_values.h"

#include "common/numbers/numeric.h"
#include "common/time/time_zone.h"
#include "engine/devices/table/device_table.h"
#include "engine/project/import/device_file_scaling.h"
#include "engine/project/import/text_lines.h"
#include "features/import/shared/import_job.h"

#include <cmath>
#include <limits>

namespace {

constexpr char16_t DegreeSign = 0xB0;

} // namespace

void SetDecimals(ImportChannelInfo& channel, int decimals)
{
    constexpr int FloatDigits = std::numeric_limits<float>::max_exponent10;
    ExpectInFile(decimals > -FloatDigits && decimals < FloatDigits, "impossible decimals");
    channel.decimals = decimals;
    channel.divisor = static_cast<float>(PowerOfTen(decimals));
}

void SetExactRange(ImportChannelInfo& channel, double low, double high)
{
    channel.minValue = static_cast<float>(low);
    channel.maxValue = static_cast<float>(high);
    channel.hasRange = channel.exactRange = true;
}

float ApplyDecades(const ImportChannelInfo& channel, float value)
{
    if (channel.highDecade == channel.lowDecade)
        return value;
    const double low = channel.minValue / channel.divisor;
    const double high = channel.maxValue / channel.divisor;
    const double decades = static_cast<double>(channel.highDecade) - channel.lowDecade;
    return static_cast<float>(PowerOfTen(decades * (value - low) / (high - low)) * PowerOfTen(channel.lowDecade));
}

float ApplyScaling(const DeviceScalingInfo& scaling, float value)
{
    if (scaling.x1 == scaling.x2)
        return value;
    return (value - scaling.x1) * (scaling.y2 - scaling.y1) / (scaling.x2 - scaling.x1) + scaling.y1;
}

std::vector<DeviceScalingInfo> FindDeviceScalings(DeviceType type, const QString& serialNumber)
{
    for (const DeviceInterfaceData& device : ConfiguredDevices()) {
        if (device.type != type || device.serial != serialNumber)
            continue;
        const auto* const settings = dynamic_cast<const ScaledDeviceSettings*>(device.driverSettings.get());
        std::vector<DeviceScalingInfo> scalings;
        if (settings)
            scalings = settings->ChannelScalings();
        for (DeviceScalingInfo& scaling : scalings)
            std::swap(scaling.y1, scaling.x2);
        return scalings;
    }
    return {};
}

const DeviceScalingInfo* FindChannelScaling(const std::vector<DeviceScalingInfo>& scalings, const QString& channelName)
{
    const auto scaling = std::ranges::find(scalings, channelName, &DeviceScalingInfo::name);
    return scaling != scalings.end() && scaling->x1 != scaling->x2 ? &*scaling : nullptr;
}

QString NameFromDesignation(QString designation, int index, LeadingZeros zeros)
{
    const QLatin1String prefix("CH");
    if (!designation.startsWith(prefix))
        return QString::number(index + 1);
    designation.remove(0, prefix.size());
    while (zeros == LeadingZeros::Drop && designation.startsWith(u'0'))
        designation.remove(0, 1);
    return designation;
}

QString WithDegreeSign(QString unit, char16_t standIn)
{
    return unit.replace(QChar(standIn), QChar(DegreeSign));
}

ImportChannels PairMinMax(const ImportChannels& channels, PairLabel label)
{
    ImportChannels pairs;
    for (ImportChannelInfo minimum : channels) {
        ImportChannelInfo maximum = minimum;
        if (label == PairLabel::Tag) {
            minimum.tagName.prepend("Min ");
            maximum.tagName.prepend("Max ");
        } else {
            if (minimum.comment.isEmpty())
                minimum.comment = "Min";
            if (minimum.comment.compare(u"Min", Qt::CaseInsensitive) == 0)
                maximum.comment = "Max";
        }
        pairs.insert(pairs.end(), {minimum, maximum});
    }
    return pairs;
}

TimeValue RequireTime(const TimeFields& fields)
{
    const TimeValue time = MakeTimeValue(fields);
    ExpectInFile(time >= 0 && time < TimeValueLimit, "impossible date");
    return time;
}

std::optional<TimeValue> ParseDayFirstTime(QByteArrayView text)
{
    TimeFields at;
    const std::initializer_list<int*> fields{&at.day, &at.month, &at.year, &at.hour, &at.minute, &at.second};
    if (ScanSeparatedIntegers(text, fields) != std::ssize(fields))
        return std::nullopt;
    const TimeValue time = MakeTimeValue(at);
    return time != InvalidTimeValue ? std::optional(time) : std::nullopt;
}

RecorderClock RecorderClock::ForUtc(bool followsSummerTime)
{
    return {static_cast<double>(RuntimeZoneOffset + GetZoneOffset()), followsSummerTime};
}

TimeValue RecorderClock::Unshifted(double seconds, int milliseconds) const
{
    return seconds + milliseconds / MillisecondsInSecond + m_offset;
}

TimeValue RecorderClock::At(double seconds, int milliseconds) const
{
    const TimeValue time = Unshifted(seconds, milliseconds);
    if (m_shifts && !(time >= m_minute && time < m_minute + SecondsPerMinute)) {
        m_minute = std::floor(time / SecondsPerMinute) * SecondsPerMinute;
        m_shift = ApplyDaylightSavingShift(m_minute, 1) - m_minute;
    }
    return time + m_shift;
}
