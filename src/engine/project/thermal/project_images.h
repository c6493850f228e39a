#pragma once

// The recorded images of a project.

#include "engine/devices/table/device_id.h"
#include "engine/thermal/thermo_view_settings.h"

/// A camera of whose images the project's data may tell. It need not be in the device table any more.
struct RecordedCamera {
    DeviceId device;
    ThermalSourceKind sourceKind = ThermalSourceKind::ImageFile;
};

bool HasThermalCamera(const CProject& project);
/// Without those whose images only feed that of another.
std::vector<RecordedCamera> CamerasWithImages(const CProject& project);

/// Where the images of a camera are: an image file, or the project's batch file. Empty when there are none.
QString FindImageFile(const CProject& project, const QString& deviceName);

/// Finds the images of `settings.sourcePath`, shown as the device `settings.deviceName` of `settings.project` is set
/// up: with its zones, axes and overlay. The images may lie inside a batch file, or be those of a 2-D field device.
ImageIndexResult LoadProjectImages(ThermoViewSettings& settings, bool countOnly = false);
