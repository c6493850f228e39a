#pragma once

// The table of configured devices. Everything addresses a device by its index in it. The records exist for the whole
// run, so any thread may look at them; devices are added and removed on the GUI thread, above those in use.

#include "engine/devices/table/device_interface_data.h"

#include <span>

inline constexpr int MaxDevices = 500;
inline constexpr int MaxSpecifier = 500;

// Device indexes that stand for no entry.
inline constexpr int NoDevice = -1;
inline constexpr int MathDeviceIndex = -2;
inline constexpr int MathSaveDeviceIndex = -3;
/// For operations on one device or on all.
inline constexpr int AllDevices = -1;

enum class DeviceScope {
    All,
    NotInUse
};

/// Also a record beyond the count, in which a new device is prepared. Throws `std::out_of_range` outside the table.
DeviceInterfaceData& GetDevice(int index);
int DeviceCount();
void SetDeviceCount(int count);
bool IsConfiguredDevice(int index);
std::span<DeviceInterfaceData> ConfiguredDevices();

/// Gives a record its type and specifier, and the name and driver that follow from them.
void SetDeviceIdentity(DeviceInterfaceData& device, DeviceId id);
/// Rebuilds the record's display name.
void FormatDeviceName(DeviceInterfaceData& device);

/// The first active match, else the last inactive one, else `NoDevice`. `MathDeviceIndex` for both math types.
int FindDevice(DeviceType type, int specifier);
/// The same in another list, such as a remote server's.
int FindDevice(DeviceType type, int specifier, std::span<const DeviceInterfaceData> list);
/// By "MODBUS - 3", with or without the blanks.
int FindDeviceByName(const QString& name);
int FindDeviceBySerial(const QString& serial);

/// With `orName`, the display name in place of an empty comment.
QString GetDeviceComment(int index, bool orName);
InterfaceType GetInterfaceType(int index);
bool IsSerialDevice(int index);
bool IsPowerMeterDevice(int index);
bool IsDeviceInUse(int index);
bool IsDeviceOpen(int index);
bool CanEditDeviceSettings(int index);

/// "1" to "500", for selection controls.
const QStringList& DeviceSpecifierTexts();
/// Names the channels "1" to `count`.
void SetDefaultChannelNames(int index, int count);
void FreeDeviceChannelNames(int index);
