#include "engine/devices/table/driver_settings.h"

#include "engine/devices/table/device_table.h"

namespace {

ThermalDriverSettings* FindThermalSettings(int index)
{
    return dynamic_cast<ThermalDriverSettings*>(GetDevice(index).driverSettings.get());
}

} // namespace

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
