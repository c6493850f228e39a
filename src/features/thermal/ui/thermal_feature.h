#pragma once

#include <memory>

/// Enters the windows with thermal images and temperature profiles, and connects `ThermalImages`.
std::shared_ptr<void> RegisterThermalWindows();
