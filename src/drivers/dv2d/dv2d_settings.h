#pragma once

#include "drivers/kit/thermal/camera_settings.h"
#include "engine/devices/table/device_types.h"

enum class DV2DMode : std::int32_t {
    F2D = 0, ///< a field between single values of other devices
    MIV = 1, ///< the images of several cameras side by side
    DLL = 2, ///< an image of the custom library
};

/// One input device.
struct DV2DInputDeviceInfo {
    DeviceId device{DeviceType::TESTDRV, 1};
    QString channelName; ///< `F2D` only

    bool operator==(const DV2DInputDeviceInfo&) const = default;
};

/// What the user can change while the field is being measured.
struct FieldOptions {
    std::vector<DV2DInputDeviceInfo> inputs; ///< of a field: its points, row by row from the top left
    int isolineCount = 10;
    float isolineDistance = 20.0f; ///< degrees
    int averageValue = 1;          ///< each point has the mean of so many scans

    bool operator==(const FieldOptions&) const = default;
};

/// The settings of a 2-D field device. The size of its image is that of the sensor.
struct DV2DSettings : CameraSettings, FieldOptions {
    static constexpr int MostInputs = 100;
    static constexpr int MostPointsPerSide = 100;
    static constexpr int MostIsolines = 20;
    static constexpr int MostAverages = 99;
    static constexpr float LeastIsolineDistance = 0.001f;
    static constexpr float LargestIsolineDistance = 10000;

    DV2DSettings();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;
    /// The images of a field are computed again from the recorded values of its inputs.
    bool RecordsImages() const override { return mode != DV2DMode::F2D; }
    std::vector<DeviceId> InputDevices() const override;
    void DescribeRecording(ThermoViewSettings& target) const override;
    /// Keeps all numbers within what the program can use.
    void Clamp();

    /// Takes over the options of the same field; the measurement reads them in its own thread.
    void TakeWhileMeasured(const DV2DSettings& other);
    FieldOptions OptionsWhileMeasured() const;

    DV2DMode mode = DV2DMode::F2D;
    QString identifier;
    int matrixM = 5; ///< points in a row
    int matrixN = 5; ///< rows
    int spareValue = 0;
    QStringList extraChannelNames; ///< of the custom library; they follow the zones
};
