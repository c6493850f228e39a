#pragma once

#include <memory>

/// Connects `ThermalRenderers`, for as long as the result lives: the pictures that are exported after each scan.
std::shared_ptr<void> RegisterCameraPictures();
