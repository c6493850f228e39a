#pragma once

#include "common/text.h"

namespace text {
inline constexpr Text MessageDeviceOk{1473, "Device OK"};
inline constexpr Text MessageTransmissionIncomplete{1484, "Transmission incomplete"};
inline constexpr Text MessageChecksumError{1485, "Checksum error"};
inline constexpr Text MessageAutostart{1536, "Autostart"};
inline constexpr Text MessageDeviceConfigurationReadError{1647, "Device configuration read error"};
inline constexpr Text MessageHistoryBufferMemoryError{1771, "History buffer memory error"};
inline constexpr Text MessageDiskWriteError{1823, "Disk write error"};
inline constexpr Text MessageAlarmReferenceLoadError{1818, "Alarm reference file load error"};
inline constexpr Text MessageFileModified{1928, "Message file modified"};
inline constexpr Text MessageEmailError{1942, "Email error"};
inline constexpr Text MessageSmsError{1960, "SMS error"};
inline constexpr Text MessageAuditTrailWriteError{2441, "Audittrail write error"};
inline constexpr Text MessageProjectDataWriteError{2442, "Project data write error"};
inline constexpr Text MessageSystemInformation{2445, "System information"};
inline constexpr Text MessageDeviceReportsError{2584, "Device reports error"};
inline constexpr Text MessageProjectLoadError{2669, "Project load error"};
inline constexpr Text MessageProjectStartError{2670, "Project start error"};
inline constexpr Text MessageScriptError{2103, "Script error"};
inline constexpr Text MessageCentralServerUnavailable{2748, "KRS error. Service unavailable!"};
inline constexpr Text MessageAlternativeDataReturned{2823, "Data on alternative drive added to original Project"};
inline constexpr Text MessageSavingToAlternativeDrive{2824, "Saving to alternative drive"};
inline constexpr Text MessageAlternativeDriveWriteError{2825, "Cannot write to alternative drive"};
inline constexpr Text MessageLowOnDiskSpace{1005, "Low on disk space"};
inline constexpr Text MessageDeviceSettingError{2836, "Device setting error"};
inline constexpr Text MessageAlternativeFileReturned{2847, "File on alternative drive added to original file"};
inline constexpr Text MessageWritingSuccessful{2848, "Writing to file successful"};
inline constexpr Text MessageRemoteConnectionLost{2917, "ZServ connection lost"};
inline constexpr Text MessageDataGapFilled{3051, "Data gap filled automatically"};
inline constexpr Text MessageBatchFileError{3071, "Unable to create batchfile"};
inline constexpr Text MessageRemoteServerShutdown{3077, "ZServ server shutdown"};
inline constexpr Text MessageDeviceSuspended{3090, "Device was suspended and delivers no data!"};
inline constexpr Text MessageSetupSendError{3099, "At least one error occurred during sending of setup!"};
inline constexpr Text MessageRemoteReconnected{3156, "ZServ reconnected"};
inline constexpr Text MessageAuditTrailOk{
    3174, "Audit trail status is OK. Temporarily saved entries have been moved to original audittrail."};
inline constexpr Text MessageCentralServerOk{3196, "Connection to KRS is OK!"};
inline constexpr Text MessageTimeSet{3201, "Time set"};
inline constexpr Text MessageDeviceBackupInactive{
    3318, "Device backup not active! (Memory media full/error or backup not set properly)"};
inline constexpr Text MessageRemoteServerPortError{3373, "Unable to initialize ZSERV-server at specified port"};
inline constexpr Text MessageWebServerPortError{3374, "Unable to initialize web server at specified port"};
inline constexpr Text MessageNotEnoughMemory{3472, "Not enough memory for requested operation!"};
inline constexpr Text MessageDeviceMediaFull{3507, "Device media: Not enough free space for backup!"};
inline constexpr Text MessageSuspendedDevicesError{3529, "Operation failed due to suspended device(s)!"};
inline constexpr Text MessageSqlError{3568, "SQL error"};
inline constexpr Text MessageSqlOk{3588, "SQL OK"};
inline constexpr Text MessageRmsServerPortError{3602, "Unable to initialize RMS server at specified port"};
inline constexpr Text MessageTagNotSupported{3635, "Tag is not supported by device!"};
inline constexpr Text MessageSerialNumberMismatch{
    3837, "Gap fillling: Mismatch of serial number. Device replaced? Restart project..."};
inline constexpr Text MessageMailSubject{2436, "ZELK System message"};
inline constexpr Text MessageMailOrigin{1476, "Online message window"};
} // namespace text
