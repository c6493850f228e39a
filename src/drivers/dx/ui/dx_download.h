#pragma once

#include "drivers/kit/driver_call.h"

/// Lets the user choose among the files in the recorder's memory, and imports or copies them. The project, if one was
/// made, is left in the block's text. GUI thread.
bool DXDownloadMemory(const DriverCall& call);
