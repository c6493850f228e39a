#pragma once

#include "drivers/w750/w750_settings.h"

/// Lets the user choose a compiled QORN program and copies it, with its check file and its web pages, into the
/// controller. The settings hold the FTP login. GUI thread.
void UploadQornPlcProgram(int index, const W750DeviceInfo& settings);
