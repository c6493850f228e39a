#pragma once

// What users and projects ask of a recorder beside its scans. Each opens the device and waits: not on the measurement
// thread.

#include "drivers/smart_dac/smart_dac_settings.h"

/// The answers to the commands of these names.
DeviceStatus LogInToSmartDac(const DriverCall& call, const SmartDacCredentials& credentials);
DeviceStatus TestSmartDac(const DriverCall& call, SmartDacDeviceInfo& settings);
DeviceStatus SwitchSmartDacRecording(const DriverCall& call);
DeviceStatus AcknowledgeSmartDacAlarm(const DriverCall& call, SmartDacAlarmAckMode mode);
DeviceStatus DownloadFromSmartDac(const DriverCall& call, const SmartDacCredentials& credentials);
DeviceStatus SendSmartDacBatchTexts(const DriverCall& call);
DeviceStatus SendSmartDacProjectText(const DriverCall& call);
