#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text SendingSetup{1583, "Sending setup..."};
inline constexpr Text SetupOfDeviceInUse{
    1592, "The device %s is used for data acquisition. Any setup operation can cause loss of data during this time."};
inline constexpr Text SelectSetupPart{1802, "Select setup part to send"};
inline constexpr Text StandardSetup{1803, "Standard setup"};
inline constexpr Text BaseSetup{1804, "Base setup"};
inline constexpr Text CompleteSetup{1843, "Complete setup"};
inline constexpr Text SendingBaseSetup{1844, "Sending base setup..."};
inline constexpr Text SetupErrorColumn{1947, "Error"};
inline constexpr Text DeviceActiveChanged{2272, "%s: Active: %s (%s)"};
inline constexpr Text DeviceSpecifierChanged{2273, "%s: Specifier: %d (%d)"};
inline constexpr Text DeviceChannelsChanged{2274, "%s: Channels: %d (%d)"};
inline constexpr Text DeviceInterfaceChanged{2275, "%s: Interface: %s (%s)"};
inline constexpr Text DeviceAddressChanged{2276, "%s: Device address: %d (%d)"};
inline constexpr Text DeviceCommentChanged{2277, "%s: Comment: %s (%s)"};
inline constexpr Text SetupWasSent{2890, "Setup has been sent"};
inline constexpr Text SetupAuditComment{2721, "Audittrail comment"};
inline constexpr Text UnlockSetupFile{2887, "Unlock setup file?\n%s"};
inline constexpr Text DeviceTimeoutChanged{3525, "%s: Timeout: %g (%g)"};
inline constexpr Text DeviceRetriesChanged{3526, "%s: Retries: %d (%d)"};
} // namespace text
