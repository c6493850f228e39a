#pragma once

// The thermal images that a project records beside its data.

#include "engine/thermal/thermo_view_settings.h"

#include <QStringList>

/// The image files that belong to a data file; without a path, to the one that the project shows. Any thread.
QStringList ListIRImageFiles(const CProject& project, const QString& dataFile = {});

/// Names the image file of each camera after the online data file. With `tellDevices`, running recordings go on in it.
void AssignIRImageFiles(CProject& project, bool tellDevices);

/// Finds the images of `settings.sourcePath`, shown as the device `settings.deviceName` of `settings.project` is set
/// up: with its zones, axes and overlay. The images may lie inside a container file, or be those of a 2-D field device.
ImageIndexResult LoadProjectImages(ThermoViewSettings& settings, bool countOnly = false);
