#pragma once

// What identifies a device and how it is connected. The list of device types is in device_types.h, which only code that
// names a type includes: so a new type recompiles little. Any thread.

#include <QString>

#include <cstdint>
#include <optional>

/// The codes are stored in project files and sent to remote clients.
enum class DeviceType : std::int32_t;

inline constexpr DeviceType NoDeviceType{0};

// The two pseudo devices of computed channels. They have no entry in the device table.
inline constexpr DeviceType MathDeviceType{8};
inline constexpr DeviceType MathSaveDeviceType{188};

constexpr bool IsMathDeviceType(DeviceType type)
{
    return type == MathDeviceType || type == MathSaveDeviceType;
}

QString GetDeviceTypeName(DeviceType type);
/// Without regard to case; `NoDeviceType` when no type has the name.
DeviceType FindDeviceTypeByName(const QString& name);
DeviceType GetDeviceFamily(DeviceType type);
bool IsThermalCameraType(DeviceType type);

/// The display name: "MODBUS - 3", "MATH" or "MATHSAVE".
QString GetDeviceName(DeviceType type, int specifier);

/// What identifies a device across runs and projects.
struct DeviceId {
    DeviceType type = NoDeviceType;
    int specifier = 0;

    bool operator==(const DeviceId&) const = default;
};

/// The reverse of `GetDeviceName`; a missing number gives specifier 0.
DeviceId ParseDeviceName(const QString& name);

/// How a value is coded in a block of a data file.
enum class DeviceValueFormat : std::int32_t {
    Int16 = 1,
    ScaledInt24 = 2,
    Float = 3,
    Int32 = 4
};

/// The settings with which a device enters a project's table of scan devices.
struct ScanDeviceDefaults {
    int setting1 = 1;
    int setting2 = 1;
    DeviceValueFormat valueFormat = DeviceValueFormat::Float;
};

/// The same for every type so far.
constexpr ScanDeviceDefaults GetScanDeviceDefaults(DeviceType)
{
    return {};
}

enum class InterfaceType : std::int32_t {
    COMPORT = 0,
    GPIB = 1,
    INTERN = 2,
    NOPORT = 3,
    RS422A = 4, ///< A serial multi-drop line; `secAddress` is the station.
    RS232A = 5,
    ETHERNET = 6,
    REMOTE = 7,
    USB = 8, ///< The driver has a transport of its own and uses `usbId`.
};

QString GetInterfaceTypeName(InterfaceType type);
/// The type whose name the text begins with, without regard to case.
std::optional<InterfaceType> FindInterfaceTypeByName(const QString& text);

constexpr bool IsSerialInterface(InterfaceType type)
{
    return type == InterfaceType::COMPORT || type == InterfaceType::RS422A || type == InterfaceType::RS232A;
}
