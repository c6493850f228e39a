#pragma once

#include "drivers/kit/local_lines.h"
#include "engine/devices/table/driver_settings.h"
#include "engine/thermal/thermo_view_settings.h"

/// What a camera driver keeps for a device. Its record derives from this, adds its own fields, and reads and writes
/// them before those of `image`.
struct CameraSettings : ThermalDriverSettings {
    CameraSettings();
    /// The images stay with their device; a copy gets none.
    CameraSettings(const CameraSettings& other);
    CameraSettings& operator=(const CameraSettings& other);

    virtual void Read(LocalLinesReader& reader) = 0;
    virtual void Write(LocalLinesWriter& writer) const = 0;

    ThermoViewSettings& ImageSettings() override { return image; }
    void CopyImageSettingsTo(ThermoViewSettings& target) const override { target = image; }
    void DescribeRecording(ThermoViewSettings& target) const override;

    ThermoViewSettings image;
};

/// A zone over the whole image, as every new camera has it.
void AddWholeImageZone(ThermoViewSettings& image);
/// The size as the camera delivers it. A zone over the whole image stays one.
void ResizeImage(ThermoViewSettings& image, int sensorColumns, int sensorRows);
/// What the camera tells of its images: size, encoding, calibration and scale.
void CopyImageLayout(const ThermoViewSettings& source, ThermoViewSettings& target);
/// What the user chooses for the display: options, overlay, axes, unit and zones.
void CopyImageOptions(const ThermoViewSettings& source, ThermoViewSettings& target);
