#pragma once

#include "drivers/gl_logger/gl_settings.h"
#include "drivers/kit/driver_call.h"

// A setup file holds the logger's own replies about its channels, which it takes back as commands. GUI thread.

DeviceStatus GLExportSetup(const DriverCall& call, const GLDeviceInfo& settings);
DeviceStatus GLRestoreSetup(const DriverCall& call);
