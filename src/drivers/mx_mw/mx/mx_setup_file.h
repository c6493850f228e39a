#pragma once

// The setup files of the MX100. GUI thread.

#include "drivers/mx_mw/setup/mx_setup_data.h"

/// False for a file that is damaged, missing or of another device type.
bool ReadMXSetupFile(const QString& path, DeviceType type, MXSetupData& setup);
/// False, with an old file as it was, when it could not be written.
bool WriteMXSetupFile(const QString& path, const MXSetupData& setup);
