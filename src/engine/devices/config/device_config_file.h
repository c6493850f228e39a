#pragma once

// The device configuration file, program.cfg: the serial ports, three program-wide values and the device table.
// Loading belongs to the GUI thread; any thread may save.

#include "common/flags.h"
#include "engine/devices/table/device_table.h"

#include <atomic>

/// The program-wide values of the file.
struct DeviceManagerSettings {
    QString configDirectory;                   ///< Only read and written back.
    std::atomic<bool> projectMultiMode = true; ///< Several projects may be open at a time.
    std::atomic<int> rmsGatewayPort = 50082;
    std::atomic<bool> rmsGatewayPortChanged = false; ///< Cleared by the gateway driver when it listens anew.
};
DeviceManagerSettings& TheDeviceManagerSettings();

enum class CfgLoadFlag : std::uint32_t {
    HeadOnly = 0x2,         ///< No device blocks.
    KeepDevicesInUse = 0x4, ///< Their type must still match, and their interface stays as it is.
    Quiet = 0x80,           ///< No message about a damaged file.
};
using CfgLoadFlags = Flags<CfgLoadFlag>;

/// A missing file is created first. After a failure the devices are as they were.
bool LoadCfgFile(const QString& path, CfgLoadFlags flags = {});
/// Tries for two seconds, since the other instance may be writing the file.
bool LoadCfgFileRetry(const QString& path, CfgLoadFlags flags = {});
/// Puts the ".bak" file in the place of a damaged one, which is kept beside it, and tells the user. False when the file
/// is sound or missing, or the other one is no better. At the start of the program, before anything is saved.
bool RestoreCfgFile(const QString& path);
/// All of a start or a reload: the program's file, then the channel names, network links and I/O lists.
bool LoadDeviceConfiguration(DeviceScope scope = DeviceScope::All);

/// An empty path means the program's own file. The previous file becomes the ".bak" file. After a failure, which is
/// shown, both are as they were.
bool SaveCfgFile(const QString& path = {});
/// For what the devices have told during a long preparation in the service. If the desktop has saved other settings
/// meanwhile, these come first: its message has them read here, and then everything is saved.
void SaveLearntConfiguration();
