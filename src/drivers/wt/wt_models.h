#pragma once

// How the WT power meters differ. Any thread.

#include "engine/devices/table/device_interface_data.h"
#include "engine/devices/table/device_type_rules.h"
#include "engine/devices/table/device_types.h"

/// The models with binary replies and a choice of up to 255 items.
inline bool IsNewerWT(DeviceType type)
{
    return IsPowerAnalyser(type);
}
/// These name each value by a code.
inline bool IsWT1030Family(DeviceType type)
{
    return GetDeviceFamily(type) == DeviceType::WT1030;
}
inline bool IsWT330Family(DeviceType type)
{
    return GetDeviceFamily(type) == DeviceType::WT330;
}

enum class WTTransport {
    Port,     ///< Texts on the device's port.
    Framed,   ///< Each text behind a head of four bytes, on a network connection.
    Messages, ///< Whole messages, over USB or VXI-11; see tmc_link.h.
};
WTTransport WTTransportOf(const DeviceSettings& device);

inline constexpr int WTNormalItems = 255;
inline constexpr int WTListItems = 64;

/// The codes of the values of a WT1030 and its relatives, in the order of the channels.
const QStringList& WTItemCodeTable(DeviceType type);
QString WTItemCodeUnit(const QString& code);

/// Of an item of the newer models, by its function.
QString WTFunctionUnit(const QByteArray& function);
/// Of a value of the older models without codes.
QString WTFunctionCodeUnit(int code);
