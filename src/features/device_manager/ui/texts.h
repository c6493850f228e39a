#pragma once

#include "common/texts.h"

namespace text {
inline constexpr Text CloseConfigurationBeforeDevices{
    1478, "You have to close all project configuration windows before you can add, modify or remove a device!"};
inline constexpr Text RemoveDevicesQuestion{1394, "Remove device(s) from device manager?"};
inline constexpr Text DeviceManagerTitle{1547, "Device manager"};
inline constexpr Text ExternalSetupWillBeLost{
    1801, "If you close the device manager, changes of the external setup program will have no effect in ZELK!"};
inline constexpr Text AddNewDevice{1869, "Add new device"};
inline constexpr Text CloseThermoWindowFirst{2792, "You have to close thermo window first!"};
inline constexpr Text TrueColorNeeded{
    2930, "The system should be set to at least 24bit colors (true color) to run the infrared module of ZELK."};
inline constexpr Text DeviceSuspendedColumn{3084, "Suspended"};
inline constexpr Text CommonDevices{3181, "Common"};
inline constexpr Text DevicesInProjects{3799, "Device(s) in project(s)"};
} // namespace text
