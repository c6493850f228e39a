#include "engine/devices/table/driver_settings.h"

#include "engine/devices/commands/command_processor.h"
#include "engine/devices/commands/device_command_block.h"
#include "engine/devices/table/device_table.h"
#include "engine/thermal/thermo_view_settings.h"

#include <map>

namespace {

ThermalDriverSettings* FindThermalSettings(int index)
{
    return dynamic_cast<ThermalDriverSettings*>(GetDevice(index).driverSettings.get());
}

std::map<DeviceType, ThermalSettingsReader>& ThermalSettingsReaders()
{
    static std::map<DeviceType, ThermalSettingsReader> readers;
    return readers;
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
    if (!settings)
        return false;
    settings->CopyImageSettingsTo(target);
    target.deviceType = static_cast<int>(GetDevice(index).type);
    target.deviceSpecifier = GetDevice(index).specifier;
    return true;
}

DeviceStatus SendImageCommand(DeviceCommand code, int index, ThermoViewSettings& window, int parameter)
{
    ThermalDriverSettings* const settings = FindThermalSettings(index);
    if (!settings)
        return DEV_STATUS_ERROR;
    settings->window = &window;
    DeviceCommandBlock block(code, index);
    block.parameter = parameter;
    ProcessDeviceCommand(nullptr, block);
    if (ThermalDriverSettings* const present = FindThermalSettings(index))
        present->window = nullptr;
    return block.status;
}

void RegisterThermalSettingsReader(DeviceType type, ThermalSettingsReader reader)
{
    ThermalSettingsReaders()[type] = std::move(reader);
}

std::unique_ptr<ThermalDriverSettings> ReadThermalSettings(DeviceType type, const QByteArray& lines)
{
    const auto found = ThermalSettingsReaders().find(type);
    return found == ThermalSettingsReaders().end() ? nullptr : found->second(lines);
}
