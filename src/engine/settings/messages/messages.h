#pragma once

// What every part of the engine needs in order to add to the program's message log. The log itself is `MessageLog`.

#include "common/time/time_value.h"

#include <QString>

#include <cstdint>

/// The numbers are stored in the message file and sent to remote clients.
enum class MessageKind : std::int32_t {
    DeviceNotReady = 0,
    DeviceOk = 1,
    TransmissionIncomplete = 2,
    ChecksumError = 3,
    Autostart = 4,
    DeviceConfigurationReadError = 5,
    HistoryBufferMemoryError = 6,
    DiskWriteError = 7,
    AlarmReferenceLoadError = 8,
    Retired = 9, ///< Found in old files only.
    MessageFileModified = 10,
    EmailError = 11,
    SmsError = 12,
    AuditTrailWriteError = 13,
    ProjectDataWriteError = 14,
    SystemInformation = 15,
    DeviceReportsError = 16,
    ProjectLoadError = 17,
    ProjectStartError = 18,
    ScriptError = 19,
    CentralServerUnavailable = 20,
    AlternativeDataReturned = 21,
    SavingToAlternativeDrive = 22,
    AlternativeDriveWriteError = 23,
    DiskFull = 24,
    LowOnDiskSpace = 25,
    DeviceSettingError = 26,
    AlternativeFileReturned = 27,
    WritingSuccessful = 28,
    RemoteConnectionLost = 29,
    DataGapFilled = 30,
    BatchFileError = 31,
    RemoteServerShutdown = 32,
    DeviceSuspended = 33,
    SetupSendError = 34,
    RemoteReconnected = 35,
    AuditTrailOk = 36,
    CentralServerOk = 37,
    TimeSet = 38,
    DeviceBackupInactive = 39,
    RemoteServerPortError = 40,
    WebServerPortError = 41,
    NotEnoughMemory = 42,
    DeviceMediaFull = 43,
    SuspendedDevicesError = 44,
    SqlError = 45,
    SqlOk = 46,
    RmsServerPortError = 47,
    TagNotSupported = 49,
    SerialNumberMismatch = 50,
};

inline constexpr int NoMessageDevice = -1;

/// Adds a message, about a device of the device table or about none. The time 0 means now. Any thread.
void AddDeviceMessage(MessageKind kind, const QString& text = {}, int deviceIndex = NoMessageDevice,
                      TimeValue time = 0);
