#pragma once

// What the settings dialogs of all devices show, keep and check. GUI thread.

#include "engine/devices/table/device_table.h"

/// The interface dialog writes into the record at once; this lets Cancel of the dialog around it undo that.
struct DeviceInterfaceSettings {
    InterfaceType interfaceType = InterfaceType::COMPORT;
    int address = 0;
    int secAddress = 0;
    int gpibBoard = 0;
    LinkProtocol protocol = LinkProtocol::Direct;
    QString netAddress;
    QString usbId;

    bool operator==(const DeviceInterfaceSettings&) const = default;
};

DeviceInterfaceSettings GetDeviceInterfaceSettings(int index);
void SetDeviceInterfaceSettings(int index, const DeviceInterfaceSettings& settings);

/// "RS232 COM1:", "Ethernet: 10.0.0.7".
QString FormatDeviceInterface(const DeviceSettings& device);
/// Both are on the network, at the same address and port.
bool HaveSameNetEndpoint(const DeviceSettings& first, const DeviceSettings& second);

/// False, after a message, when another active device of the type has that specifier.
bool CheckSpecifierUnique(int index, int specifier);
/// Tells the user of another active device on the same interface, and offers to deactivate it. False when the
/// caller's dialog must stay open.
bool CheckInterfaceConflicts(int index);
