#include "engine/devices/table/driver_settings.h"

#include "engine/devices/table/device_table.h"

namespace {

constexpr int UniversalInputModule = 1;
constexpr int UniversalInputChannels = 10;

ThermalDriverSettings* FindThermalSettings(int index)
{
    return dynamic_cast<ThermalDriverSettings*>(GetDevice(index).driverSettings.get());
}

} // namespace

std::unique_ptr<DarwinSystemInfo> CreateRecorderSettings(DeviceType type)
{
    auto system = std::make_unique<DarwinSystemInfo>();
    system->model = type;
    system->expandable = type == DeviceType::DR232 || type == DeviceType::DR242;
    system->subunitCount = 1;
    system->subunits[0].modules[0] = UniversalInputModule;
    system->totalChannels = UniversalInputChannels;
    for (int number = 0; number < DarwinSystemInfo::MaxSubunits; ++number)
        system->subunits[number].number = number;
    return system;
}

ThermoViewSettings* GetDeviceSettingsRecord(int index)
{
    ThermalDriverSettings* settings = FindThermalSettings(index);
    return settings ? &settings->ImageSettings() : nullptr;
}

bool CopyDeviceUpdateInfo(int index, ThermoViewSettings& target)
{
    const ThermalDriverSettings* settings = FindThermalSettings(index);
    if (settings)
        settings->CopyImageSettingsTo(target);
    return settings != nullptr;
}
