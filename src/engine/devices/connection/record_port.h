#pragma once

// Ports described by a record outside the device table, such as that of the SMS modem. Such a record shares no link
// and has no driver. Any thread, one at a time.

#include "engine/devices/connection/device_connection.h"

struct DeviceInterfaceData;

/// A time-out of 0 leaves the port's own. Fails on a COM port that is open already.
OpenResult OpenRecordPort(DeviceInterfaceData& record, double timeout, OpenFlags flags);
void ClosePortObject(DeviceInterfaceData& record);

/// Texts and binary data alike.
void WriteDeviceText(const DeviceInterfaceData& record, QByteArrayView data);
/// One line of 500 bytes at most; empty when none came.
QByteArray ReadDeviceLineText(const DeviceInterfaceData& record, int maxLength);
/// Returns how many bytes came in time.
std::size_t ReadPortBytes(const DeviceInterfaceData& record, std::span<std::uint8_t> buffer);
/// Serial: the number of bytes waiting. Network: 1 when there are any. GPIB: always 1.
int HasDeviceInput(const DeviceInterfaceData& record);
