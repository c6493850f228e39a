#pragma once

// Reading and writing the setup files of the recorder: the lines in which it lists its configuration, behind a header
// with the table of its modules. GUI thread.

#include "drivers/smart_dac/setup/setup_model.h"

enum class SmartDacLoadResult {
    Loaded,
    Refused,  ///< Damaged, missing or of another device type.
    OldSetup, ///< Without a table of modules.
};

SmartDacLoadResult SmartDacLoadSetupFile(const QString& path, DeviceType type, SmartDacSetupInfo& setup);
/// `local` is the table of modules, `text` the whole file.
SmartDacSetupInfo ParseSmartDacSetup(QByteArrayView local, const QByteArray& text);
/// Its channels, math channels and constants as its text has them, without any edits.
SmartDacSetupInfo StoredSmartDacSetup(const SmartDacSetupInfo& setup);
/// "#MT,2,0:1:1,0:2:C"
QByteArray SmartDacModuleTable(const std::vector<SmartDacModuleInfo>& modules);

/// The setup's text with the lines that were edited. A line that it does not have is not added.
QByteArray UpdatedSmartDacSetup(const SmartDacSetupInfo& setup);
/// Updates the setup's text too. False when the file could not be written.
bool SmartDacSaveSetupFile(const QString& path, SmartDacSetupInfo& setup);
