#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text Off{1344, "Off"};
inline constexpr Text DeviceConnectionOk{1440, "Connection to device is OK!"};
inline constexpr Text TestConnectionFailed{1441, "Test connection failed!"};
inline constexpr Text DeviceNotReady{1472, "Device not ready"};
inline constexpr Text CannotWriteConfigurationFile{1504, "Cannot write configruation file! Error%d\n%s"};
inline constexpr Text SetupFiles{1580, "Setup files"};
inline constexpr Text ReceiveSetup{1581, "Receive setup"};
inline constexpr Text SendSetup{1584, "Send setup"};
inline constexpr Text EditSetup{1589, "Edit setup"};
inline constexpr Text SaveSetup{1648, "Save setup"};
inline constexpr Text TimeoutError{1728, "Timeout error!"};
inline constexpr Text UnrecognizedDeviceReply{1730, "Unable to recognize device reply string!"};
inline constexpr Text On{2195, "On"};
inline constexpr Text NotASetupOfType{2663, "This file is not a %s setup!"};
inline constexpr Text LockSetup{2888, "Lock setup"};
inline constexpr Text SetupReceivedAndSaved{2889, "Setup has been received and saved"};
inline constexpr Text ReceiveDifferentConfiguration{
    2609, "ZELK has a different configuration!\nReceive and use %s settings?"};
inline constexpr Text DeviceNotConfigured{1517, "The device %s-%d is not correctly configured in the device manager!"};
inline constexpr Text ConfigurationsAreEqual{2610, "Configurations (ZELK/%s) are equal."};
} // namespace text
