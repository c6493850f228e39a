#include "drivers/smart_dac/setup/setup_model.h"

namespace {

using enum SmartDacAlarmKind;

constexpr std::array KindNames{"Off", "H", "L", "DH", "DL", "RH", "RL", "TH", "TL"};
constexpr SmartDacAlarmKind AllKinds[] = {Off, H, L, DH, DL, RH, RL, TH, TL};
constexpr SmartDacAlarmKind ShortKinds[] = {Off, H, L, TH, TL};

/// Of a universal input.
constexpr int ContactMode = 4;
constexpr int ChannelsPerSlot = 100;
constexpr int ChannelsPerUnit = 1000;

} // namespace

const char* SmartDacAlarmKindName(SmartDacAlarmKind kind)
{
    return KindNames.at(static_cast<std::size_t>(kind));
}

std::span<const SmartDacAlarmKind> SmartDacAlarmKindTable(bool isShort)
{
    return isShort ? std::span<const SmartDacAlarmKind>(ShortKinds) : std::span<const SmartDacAlarmKind>(AllKinds);
}

bool HasSmartDacBias(SmartDacModuleKind kind, const SmartDacSetupChannelInfo& channel)
{
    if (kind == SmartDacModuleKind::Current || kind == SmartDacModuleKind::Resistance)
        return true;
    const bool isContact = channel.mode == ContactMode;
    return IsSmartDacUniversalInput(kind) && !(isContact && channel.calculation == SmartDacCalculation::Off);
}

bool IsSmartDacAlarmRelay(const SmartDacSetupChannelInfo& channel)
{
    return channel.direction == SmartDacDirection::DigitalOutput && channel.mode == 0;
}

bool IsSmartDacTransmission(const SmartDacSetupChannelInfo& channel)
{
    return channel.direction == SmartDacDirection::AnalogOutput && channel.mode == 1;
}

SmartDacSetupModuleInfo* SmartDacSetupInfo::FindModule(int channelNumber)
{
    const auto module = std::ranges::find_if(modules, [channelNumber](const SmartDacSetupModuleInfo& each) {
        return each.unit == channelNumber / ChannelsPerUnit &&
               each.slot == channelNumber % ChannelsPerUnit / ChannelsPerSlot;
    });
    return module == modules.end() ? nullptr : &*module;
}

SmartDacSetupChannelInfo* SmartDacSetupInfo::FindChannel(int channelNumber)
{
    SmartDacSetupModuleInfo* const module = FindModule(channelNumber);
    if (!module)
        return nullptr;
    const auto channel = std::ranges::find(module->channels, channelNumber, &SmartDacSetupChannelInfo::number);
    return channel == module->channels.end() ? nullptr : &*channel;
}
