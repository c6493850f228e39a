#include "engine/project/import/import_channels.h"

#include "common/format.h"
#include "common/numbers/axis_scale.h"
#include "engine/devices/table/device_types.h"
#include "engine/project/model/channels/channel_ops.h"
#include "engine/project/model/channels/project_channels.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int BitsPerDigitalChannel = 16;

struct DisplayRange {
    double low = 0;
    double high = 100;
};

template <class Number>
void PutInOrder(Number& low, Number& high)
{
    if (low > high)
        std::swap(low, high);
}

void NormaliseRange(ImportChannelInfo& record)
{
    if (record.integerRange) {
        PutInOrder(record.rawMin, record.rawMax);
        PutInOrder(record.scaledMin, record.scaledMax);
        return;
    }
    PutInOrder(record.minValue, record.maxValue);
    if (record.minSpan > record.maxValue - record.minValue) {
        const float middle = (record.minValue + record.maxValue) / 2;
        record.minValue = middle - record.minSpan / 2;
        record.maxValue = middle + record.minSpan / 2;
    }
}

DisplayRange IntegerRangeOf(const ImportChannelInfo& record, double divisor)
{
    const double low = (record.useScaledRange ? record.scaledMin : record.rawMin) / divisor;
    const double high = (record.useScaledRange ? record.scaledMax : record.rawMax) / divisor;
    return {low, low == high ? low + 1 : high};
}

bool IsLogarithmic(const ImportChannelInfo& record)
{
    return record.hasRange && record.lowDecade != record.highDecade;
}

DisplayRange WantedRangeOf(const ImportChannelInfo& record)
{
    if (!record.hasRange)
        return {};
    if (IsLogarithmic(record))
        return {static_cast<double>(record.lowDecade), static_cast<double>(record.highDecade)};
    const double margin = record.exactRange ? 0 : (double{record.maxValue} - record.minValue) / 2;
    return {record.minValue - margin, record.maxValue + margin};
}

/// `axis` carries its number of divisions from one channel to the next.
DisplayRange RoundedRangeOf(const ImportChannelInfo& record, AxisScaleInfo& axis)
{
    const DisplayRange wanted = WantedRangeOf(record);
    DisplayRange range{std::floor(wanted.low), std::ceil(wanted.high)};
    if (range.low == range.high)
        ++range.high;
    if (!record.exactRange) {
        axis = {.minimum = range.low,
                .maximum = range.high,
                .divisions = axis.divisions < 0 ? AxisScaleInfo().divisions : axis.divisions,
                .flags = AxisScaleFlag::NearestCount};
        ComputeAxisScale(axis);
        range = {axis.minimum, axis.maximum};
    }
    if (range.low == range.high)
        --range.low;
    return range;
}

void ShowAsDigital(ChannelSettings& channel)
{
    channel.display.Clear(DisplayFlag::Graphic);
    channel.display.Set(DisplayFlag::Digital);
}

} // namespace

void ImportChannelInfo::NoteValue(float value)
{
    minValue = hasRange ? std::min(minValue, value) : value;
    maxValue = hasRange ? std::max(maxValue, value) : value;
    hasRange = true;
}

void CreateChannelsFromImport(CProject& project, std::span<ImportChannelInfo> records, DeviceId device)
{
    const bool alwaysInteger = device.type == DeviceType::VR100 || device.type == DeviceType::VR200;
    AxisScaleInfo axis;
    for (ImportChannelInfo& record : records) {
        ChannelSettings& channel = AddChannel(project).settings;
        channel.deviceType = device.type;
        channel.specifier = device.specifier;
        if (record.hasDivisor && record.divisor != 0)
            channel.divisor = record.divisor;
        channel.decimals = record.decimals;
        if (record.digital)
            ShowAsDigital(channel);

        NormaliseRange(record);
        const bool isInteger = alwaysInteger || record.integerRange;
        const DisplayRange range = isInteger ? IntegerRangeOf(record, channel.divisor) : RoundedRangeOf(record, axis);
        channel.displayLow = range.low;
        channel.displayHigh = range.high;
        channel.display.Assign(DisplayFlag::Logarithmic, !isInteger && IsLogarithmic(record));

        channel.unit = record.unit.left(MaxUnitLength);
        channel.inputName = record.channelName.left(MaxInputNameLength);
        channel.tag = record.tagName.left(MaxTagLength);
        channel.comment = record.comment.left(MaxCommentLength);
    }
}

void CreateDigitalBitChannels(CProject& project, std::span<const int> digitalChannels)
{
    for (const int source : digitalChannels) {
        for (int bit = 1; bit <= BitsPerDigitalChannel; ++bit) {
            Channel& channel = AddChannel(project);
            ChannelSettings& settings = channel.settings;
            settings.deviceType = DeviceType::MATH;
            settings.decimals = 0;
            settings.automaticDecimals = false;
            settings.displayHigh = 1;
            ShowAsDigital(settings);
            settings.tag = Format("CH%d-D%d", source + 1, bit);
            ChangeMathString(channel, Format("BIT(X%d,%d)", source + 1, bit));
            settings.options.Set(ChannelOption::MathOn);
        }
    }
}
