#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text InterfacePort{1392, "Port"};
inline constexpr Text InterfaceAddress{1393, "Address"};
inline constexpr Text SpecifierAlreadyUsed{1448, "The specifier is already used by another instrument!"};
inline constexpr Text PortAlreadyUsed{1449, "The port is already used by another instrument!"};
inline constexpr Text SecondaryAddressAlreadyUsed{1450, "The secondary address is already use by another instrument!"};
inline constexpr Text ProgramModuleAddress{1568, "This will program a new ip address to the ethernet module!!!"};
inline constexpr Text LoadSetupTitle{2412, "Load setup"};
inline constexpr Text InsertLinesAt{2413, "Insert lines (position,count)"};
inline constexpr Text Length{3131, "Length"};
inline constexpr Text ReadChannelsTab{2497, "Read channels"};
inline constexpr Text WriteChannelsTab{2498, "Write channels"};
inline constexpr Text DuplicatedReadChannelName{3385, "Line %d: Duplicated read channel name <%s>"};
inline constexpr Text DuplicatedWriteChannelName{3386, "Line %d: Duplicated write channel name <%s>"};
inline constexpr Text ArrayChannelNameTooLong{
    3387, "Line %d: Channel name <%s> too long for array variable! Index is added automatically and needs space."};
inline constexpr Text ReceivingSetup{1582, "Receiving setup..."};
inline constexpr Text DeactivateInterfaceUser{2749, "The interface is used by %s!\nDeactivate this device ?"};
inline constexpr Text TopicAdam6000{3395, "Adam_6000"};
inline constexpr Text AutomaticDownloadRunning{3299, "Operation not possible. Automatic download in progress..."};
inline constexpr Text DeviceIsAcquiring{1943, "The device %s is used for data acquisition!!!"};
inline constexpr Text CommandNotSent{1944, "The command string couldn´t be sent!!!"};
inline constexpr Text CommandWasSent{1945, "Command sent!!!"};
inline constexpr Text RecorderAlarmAcknowledge{2260, "Alarm acknowledge"};
inline constexpr Text RecorderAlarmReset{2261, "Alarm reset"};
inline constexpr Text MemoryStart{2262, "Memory start"};
inline constexpr Text MemoryStop{2263, "Memory stop"};
inline constexpr Text MemoryPause{2264, "Memory pause"};
inline constexpr Text ComputationStart{2265, "Computation start"};
inline constexpr Text ComputationStop{2266, "Computation stop"};
inline constexpr Text ComputationRestart{2267, "Computation restart"};
inline constexpr Text ComputationClear{2268, "Computation clear"};
inline constexpr Text WrongIdentification{1729, "Device sent wrong identification!"};
inline constexpr Text InvalidDeviceLogin{1724, "Invalid login or password!"};
inline constexpr Text ReadingDirectories{1793, "Reading directories..."};
inline constexpr Text InternalMemory{1796, "Internal memory"};
inline constexpr Text UnableToReadConfiguration{1800, "Unable to read configuration!"};
inline constexpr Text SendingStandardSetup{1845, "Sending standard setup..."};
inline constexpr Text CannotSendBatchInfo{1898, "Cannot send batch info!"};
inline constexpr Text AdministratorLoginNeeded{
    2101, "For this operation you have to set the login in the device manager to administrator level"};
inline constexpr Text LoginAccessChanged{2278, "Login access changed!"};
inline constexpr Text ReconstructionSuccessful{2894,
                                               "Reconstruction successful. Press <AutoDetect> to update settings."};
inline constexpr Text RecordingMustStop{3220, "ZELK has to stop the active recording at the device first!"};
inline constexpr Text AlarmTypeNotSupported{3543, "Alarm type not supported by device!"};
inline constexpr Text NoChannelsAvailable{2633, "No channels available!\n%s"};
inline constexpr Text InputNewValue{2751, "Input new value"};
inline constexpr Text SerialNumber{2463, "Serial no."};
inline constexpr Text RuntimeLibrariesMissing{3114, "Necessary runtime DLLs not found!"};
} // namespace text
