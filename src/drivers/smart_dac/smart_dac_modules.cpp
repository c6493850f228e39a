#include "drivers/smart_dac/smart_dac_modules.h"

#include "common/format.h"

#include <algorithm>

namespace {

using Kind = SmartDacModuleKind;
using Channel = SmartDacChannelKind;

constexpr SmartDacModel UnknownModel{Kind::None, "", 0, 0, Channel::OtherInput};

constexpr SmartDacModel Models[] = {
    {Kind::Universal, "GX90XA-10-U2", 10, 0, Channel::AnalogInput},
    {Kind::DigitalInput, "GX90XD-16", 16, 0, Channel::DigitalInput},
    {Kind::DigitalOutput, "GX90YD-06", 6, 6, Channel::DigitalOutput},
    {Kind::LowCostUniversal, "GX90XA-10-T1", 10, 0, Channel::AnalogInput},
    {Kind::DigitalInputOutput, "GX90WD-0806-01", 14, 6, Channel::DigitalInput},
    {Kind::Current, "GX90XA-10-C1", 10, 0, Channel::AnalogInput},
    {Kind::LowWithstandUniversal, "GX90XA-10-L1", 10, 0, Channel::OtherInput},
    {Kind::Pulse, "GX90XP-10-11", 10, 0, Channel::OtherInput},
    {Kind::Resistance, "GX90XA-06-R1", 6, 0, Channel::OtherInput},
    {Kind::Extension, "GX90EX-02-TP1", 0, 0, Channel::OtherInput},
    {Kind::HighSpeed, "GX90XA-04-H0", 4, 0, Channel::AnalogInput},
    {Kind::AnalogOutput, "GX90YA-04-C1", 4, 4, Channel::AnalogOutput},
    {Kind::Pid, "GX90UT-02-11", 26, 0, Channel::Pid},
    {Kind::HighWithstandUniversal, "GX90XA-10-V1", 10, 0, Channel::AnalogInput},
};

} // namespace

const SmartDacModel& SmartDacModelOf(SmartDacModuleKind kind)
{
    const auto* model = std::ranges::find(Models, kind, &SmartDacModel::kind);
    return model == std::end(Models) ? UnknownModel : *model;
}

const SmartDacModel& FindSmartDacModel(QByteArrayView text)
{
    const auto* model =
        std::ranges::find_if(Models, [text](const SmartDacModel& each) { return text.startsWith(each.name); });
    return model == std::end(Models) ? UnknownModel : *model;
}

bool IsSmartDacInputModule(SmartDacModuleKind kind)
{
    const SmartDacModel& model = SmartDacModelOf(kind);
    return model.channels > model.outputs && kind != Kind::Pid;
}

bool IsSmartDacUniversalInput(SmartDacModuleKind kind)
{
    return kind == Kind::Universal || kind == Kind::LowCostUniversal || kind == Kind::LowWithstandUniversal ||
           kind == Kind::HighSpeed || kind == Kind::HighWithstandUniversal;
}

QString SmartDacModuleInfo::ChannelName(int channel) const
{
    return Format("%d%d%02d", unit, slot, channel);
}

SmartDacChannelKind SmartDacModuleInfo::KindOfChannel(int channel) const
{
    if (kind == Kind::DigitalInputOutput && channel > channelCount - outputCount)
        return Channel::DigitalOutput;
    return SmartDacModelOf(kind).channelKind;
}

std::vector<int> SmartDacModuleInfo::Outputs() const
{
    std::vector<int> outputs;
    for (int channel = std::max(channelCount - outputCount, 0) + 1; channel <= channelCount; ++channel)
        outputs.push_back(channel);
    return outputs;
}
