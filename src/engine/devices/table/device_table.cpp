#include "engine/devices/table/device_table.h"

#include "common/strings/string_lists.h"
#include "common/system/program_state.h"
#include "common/system/thread_rules.h"
#include "engine/devices/commands/driver_registry.h"
#include "engine/devices/table/device_type_table.h"

#include <algorithm>
#include <stdexcept>

namespace {

std::atomic<int> deviceCount = 0;

/// Never freed: a driver's thread may outlive `main`. The last record is a spare for a full table.
std::span<DeviceInterfaceData> Records()
{
    static auto* const records = new DeviceInterfaceData[MaxDevices + 1];
    return {records, MaxDevices + 1};
}

template <class Matches>
int FindPreferringActive(std::span<const DeviceInterfaceData> list, Matches matches)
{
    int found = NoDevice;
    for (int index = 0; index < std::ssize(list); ++index) {
        if (!matches(list[index]))
            continue;
        if (list[index].active)
            return index;
        found = index;
    }
    return found;
}

} // namespace

DeviceInterfaceData& GetDevice(int index)
{
    if (index < 0 || index > MaxDevices)
        throw std::out_of_range("device index " + std::to_string(index));
    return Records()[index];
}

int DeviceCount()
{
    return deviceCount;
}

void SetDeviceCount(int count)
{
    AssertGuiThread();
    deviceCount = std::clamp(count, 0, MaxDevices);
}

bool IsConfiguredDevice(int index)
{
    return index >= 0 && index < DeviceCount();
}

std::span<DeviceInterfaceData> ConfiguredDevices()
{
    return Records().first(DeviceCount());
}

void SetDeviceIdentity(DeviceInterfaceData& device, DeviceId id)
{
    device.type = id.type;
    device.specifier = id.specifier;
    device.driverIndex = GetDriverIndexOfType(id.type);
    FormatDeviceName(device);
}

void FormatDeviceName(DeviceInterfaceData& device)
{
    // The name of a device in use never changes, and other threads are reading it.
    if (const QString name = GetDeviceName(device.type, device.specifier); name != device.name)
        device.name = name;
}

int FindDevice(DeviceType type, int specifier)
{
    return FindDevice(type, specifier, ConfiguredDevices());
}

int FindDevice(DeviceType type, int specifier, std::span<const DeviceInterfaceData> list)
{
    if (IsMathDeviceType(type) && !list.empty())
        return MathDeviceIndex;
    const DeviceId id{type, specifier};
    return FindPreferringActive(list, [id](const DeviceInterfaceData& device) { return device.Id() == id; });
}

int FindDeviceByName(const QString& name)
{
    const DeviceId id = ParseDeviceName(QString(name).remove(' '));
    return FindDevice(id.type, id.specifier);
}

int FindDeviceBySerial(const QString& serial)
{
    if (serial.isEmpty())
        return NoDevice;
    return FindPreferringActive(ConfiguredDevices(),
                                [&serial](const DeviceInterfaceData& device) { return device.serial == serial; });
}

QString GetDeviceComment(int index, bool orName)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return device.comment.isEmpty() && orName ? device.name : device.comment;
}

InterfaceType GetInterfaceType(int index)
{
    return GetDevice(index).interfaceType;
}

bool IsSerialDevice(int index)
{
    return IsSerialInterface(GetInterfaceType(index));
}

bool IsPowerMeterDevice(int index)
{
    return HasDeviceTrait(GetDevice(index).type, DeviceTrait::PowerMeter);
}

bool IsDeviceInUse(int index)
{
    const DeviceInterfaceData& device = GetDevice(index);
    return device.inUse || device.inUseSecondary;
}

bool IsDeviceOpen(int index)
{
    return GetDevice(index).openState == OpenState::Open;
}

bool CanEditDeviceSettings(int index)
{
    return !IsDeviceInUse(index) || (IsServiceClient() && GetDevice(index).remoteEditable);
}

const QStringList& DeviceSpecifierTexts()
{
    static const QStringList texts = MakeNumberedTexts(MaxSpecifier);
    return texts;
}

void SetDefaultChannelNames(int index, int count)
{
    GetDevice(index).channelNames = MakeNumberedTexts(count);
}

void FreeDeviceChannelNames(int index)
{
    GetDevice(index).channelNames.clear();
}
