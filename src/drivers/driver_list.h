#pragma once

/// Registers every driver of the program. Start-up calls it, and then `InitAllDrivers`, before it loads the device
/// configuration. Further calls do nothing.
void RegisterAllDrivers();
