#pragma once

#include "common/system/program_folders.h"
#include "engine/settings/program/base_config_info.h"

#include <QByteArray>
#include <QByteArrayView>

// The text of program2.cfg, without its CRC trailer: key lines, each followed by its value lines.

inline constexpr char DllSectionKey[] = "DLLS:";

QByteArray FormatConfigText(BaseConfigInfo settings, ProgramFolders folders);

/// Lines that begin with no key are skipped, and what has no key in the text stays as it is.
void ReadConfigText(QByteArrayView text, BaseConfigInfo& settings, ProgramFolders& folders);
