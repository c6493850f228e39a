#pragma once

#include <memory>

/// Connects the `ImageExporter` that paints with `ThermalRenderers`, for as long as the result lives.
std::shared_ptr<void> RegisterImageExport();
