#pragma once

#include "drivers/kit/thermal/camera_settings.h"
#include "engine/devices/table/device_types.h"

enum class FlirConnection : std::int32_t {
    Ethernet = 0,
    FireWire = 1,
    File = 2,
};

enum class FlirUnit : std::int32_t {
    Celsius = 0,
    Fahrenheit = 1,
    Kelvin = 2,
};

/// How a camera is reached and set up. The measuring range is that of the image's calibration.
struct FlirCameraSettings {
    DeviceType model = DeviceType::None;
    FlirConnection connectionKind = FlirConnection::Ethernet;
    QString connectionText; ///< IP address, serial number or path
    float objectEmissivity = 1.0f;
    float objectDistance = 2.0f;
    float ambientTemperature = 25.0f;
    FlirUnit unitCode = FlirUnit::Celsius;
    int frameRateIndex = 3; ///< kept for the user; cameras are not told

    /// Such a camera needs no library.
    bool IsGigE() const { return model == DeviceType::A325 && connectionKind == FlirConnection::Ethernet; }
};

struct FlirSettings : CameraSettings, FlirCameraSettings {
    FlirSettings();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;

    /// Encoding and, of a new device, size of the model's images.
    void SetModel(DeviceType type);
    void SetDefaults(DeviceType type);
    /// Devices with the same address take turns. Each camera has its own.
    void TellAddress(DeviceSettings& device) const;
};

// Temperatures in the user's unit.
float KelvinToUnit(float kelvin, FlirUnit unit);
/// From tenths of a Kelvin to tenths of a degree. Those that 16 bits cannot hold become the highest.
void ConvertFlirRawFrame(std::span<const std::uint16_t> raw, std::span<std::int16_t> target, FlirUnit unit);
