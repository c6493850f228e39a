#pragma once

// Reading and writing the setup files of the MW100: the commands that set it up, behind a header with its modules. GUI
// thread.

#include "drivers/mx_mw/setup/mx_setup_data.h"

/// False for a file that is damaged, missing or of another device type.
bool ReadMWSetupFile(const QString& path, DeviceType type, MXSetupData& setup);
/// `local` is the table of modules, `text` the whole file.
MXSetupData ParseMWSetup(QByteArrayView local, const QByteArray& text);
/// "#MT,F0001C10,402010,0,0,0,0"
QByteArray MWModuleTable(const std::array<MXSetupModule, MXSlotCount>& modules);

/// The setup's text with the lines that were edited. The others stay as the unit wrote them.
QByteArray UpdatedMWSetup(const MXSetupData& setup);
/// Updates the setup's text too. False when the file could not be written.
bool WriteMWSetupFile(const QString& path, MXSetupData& setup);
