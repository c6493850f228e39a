#include "drivers/gl_logger/gl_settings.h"

#include "common/format.h"
#include "common/strings/stored_text.h"
#include "drivers/kit/local_lines.h"

namespace {

constexpr int WirelessBlockSize = 10;

} // namespace

QString GLDeviceInfo::ChannelName(int position) const
{
    if (position < inputCount)
        return QString::number(position + 1);
    const int sensor = position - inputCount;
    if (sensor < sensorCount)
        return Format("GS%d", sensor + 1);
    const int wireless = sensor - sensorCount;
    return Format("WL%d-%d", wireless / WirelessBlockSize + 1, wireless % WirelessBlockSize + 1);
}

QByteArray GLDeviceInfo::CommandName(int position) const
{
    return (position < inputCount ? "CH" : "") + ChannelName(position).toLatin1();
}

void GLDeviceInfo::FitScalings()
{
    if (std::ssize(scalings) < inputCount)
        scalings.resize(inputCount);
    for (int input = 0; input < inputCount; ++input)
        scalings[input].name = QString::number(input + 1);
}

void GLDeviceInfo::Write(LocalLinesWriter& writer) const
{
    writer.Raw(FormatBytes("%d,%d,%d,%d,%d,%d,0,0,0,0,0,0\n\n", channels.size(), int{lockKeyboard}, inputCount,
                           wirelessCount, sensorCount, scalings.size()));
    for (const GLBaseChannelInfo& channel : channels)
        writer.Raw(FormatBytes("%d,%d,%d,%d,%d,%d,0,0,0\n", channel.number, channel.settingA, channel.settingB,
                               channel.settingD, channel.settingC, channel.settingE));
    for (const DeviceScalingInfo& scaling : scalings) {
        writer.Raw(
            FormatBytes("%g,%g,%g,%g,%d,0,0\n", scaling.x1, scaling.y1, scaling.x2, scaling.y2, scaling.decimals));
        writer.Raw(ToStoredText(scaling.unit) + '\n');
    }
}

void GLDeviceInfo::Read(LocalLinesReader& reader)
{
    int channelCount = 0;
    int scalingCount = 0;
    reader.TakeNumbers(channelCount, lockKeyboard, inputCount, wirelessCount, sensorCount, scalingCount);
    for (int* count : {&inputCount, &wirelessCount, &sensorCount})
        *count = std::clamp(*count, 0, MostInputs);
    reader.SkipLine();
    for (int count = reader.LimitCount(channelCount, 1); count > 0; --count) {
        GLBaseChannelInfo& channel = channels.emplace_back();
        reader.TakeNumbers(channel.number, channel.settingA, channel.settingB, channel.settingD, channel.settingC,
                           channel.settingE);
    }
    for (int count = reader.LimitCount(scalingCount, 2); count > 0; --count) {
        DeviceScalingInfo& scaling = scalings.emplace_back();
        reader.TakeNumbers(scaling.x1, scaling.y1, scaling.x2, scaling.y2, scaling.decimals);
        scaling.decimals = std::clamp(scaling.decimals, 0, DeviceScalingInfo::MaxDecimals);
        scaling.unit = reader.TakeText();
    }
    FitScalings();
}
