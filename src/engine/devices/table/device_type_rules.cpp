#include "engine/devices/table/device_type_rules.h"

#include "engine/devices/table/device_type_table.h"

namespace {

SetupSupport SetupSupportOf(DeviceType type)
{
    return FindTypeFact(type, &DeviceTypeInfo::setup).value_or(SetupSupport::NoSetup);
}

} // namespace

bool IsPaperlessRecorder(DeviceType type)
{
    return HasDeviceTrait(type, DeviceTrait::PaperlessRecorder);
}

bool IsPowerAnalyser(DeviceType type)
{
    return HasDeviceTrait(type, DeviceTrait::PowerAnalyser);
}

bool HasFixedChannelCount(DeviceType type)
{
    return FindTypeFact(type, &DeviceTypeInfo::fixedChannels).has_value();
}

int GetDefaultChannelCount(DeviceType type)
{
    constexpr int UsualCount = 10;
    const std::optional<int> fixed = FindTypeFact(type, &DeviceTypeInfo::fixedChannels);
    return fixed ? *fixed : FindTypeFact(type, &DeviceTypeInfo::usualChannels).value_or(UsualCount);
}

bool CanCopyDeviceType(DeviceType type)
{
    return GetDeviceTypeInfo(type).type != NoDeviceType && !HasDeviceTrait(type, DeviceTrait::NotCopied) &&
           !HasDeviceTrait(type, DeviceTrait::NotOffered);
}

bool CanTransferSetupOf(DeviceType type)
{
    return SetupSupportOf(type) != SetupSupport::NoSetup;
}

bool HasOwnSetupEditor(DeviceType type)
{
    return SetupSupportOf(type) == SetupSupport::EditedHere;
}

bool HasExternalSetupEditor(DeviceType type)
{
    return SetupSupportOf(type) == SetupSupport::EditedByMaker;
}

const char* GetDevicePictureName(DeviceType type)
{
    return FindTypeFact(type, &DeviceTypeInfo::picture).value_or("instrument-meter");
}
