#pragma once

// What a recorder tells about itself. These open the device or expect it open, and wait: not on the measurement thread.

#include "drivers/smart_dac/smart_dac_settings.h"
#include "engine/devices/connection/communication_test.h"

/// The first line that the recorder answers with; empty when it refuses or is silent.
QByteArray AskSmartDac(int index, const QByteArray& query);
/// What the recorder says about its error "E1,401"; the text itself when it is none, or not explained.
QString ExplainSmartDacError(int index, const QString& error);
/// In seconds.
std::optional<double> ReadSmartDacScanInterval(int index);

/// How the recorder is equipped, after a test of the connection. The credentials and modes are left at their defaults.
std::optional<SmartDacDeviceInfo> GetDeviceConfig(int index, TestReport report = TestReport::OnFailure);
/// Whether both describe the same equipment.
bool SmartDacVerify(const SmartDacDeviceInfo& fresh, const SmartDacDeviceInfo& stored);

/// All channels of the selected device, in the order of its scan record. `DEV_STATUS_CONFIG_DIFFERS` when it has more
/// than the settings say.
DeviceStatus ListSmartDacChannels(const DriverCall& call, std::vector<DeviceChannelInfo>& channels);
/// The answer to `DEV_CMD_GET_DEVICE_INFO`.
DeviceStatus ReadSmartDacDeviceInfo(const DriverCall& call, SmartDacDeviceInfo& stored);
