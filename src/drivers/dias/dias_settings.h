#pragma once

#include "drivers/kit/thermal/camera_settings.h"

/// Its `rangeIndex` counts from 1. An image consists of `frames` of the camera, one below the other.
struct DiasSettings : CameraSettings {
    static constexpr int MostFrames = 65535;
    static constexpr int MostAveraging = 65535;
    static constexpr int LongestSide = 65535;
    static constexpr int RangeCount = 4;

    DiasSettings();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;

    /// Computes the size of the images.
    void UpdateImageSize();
    /// Its image is a single line, which is shown as a curve, and whose pixels are channels.
    bool ShowsCurve() const { return isLineCamera && frames == 1; }

    bool simulates = false; ///< plays a recording
    QString simulationFile;
    int averaging = 1;
    int frames = 1;
    float ambientTemperature = 25;
    int singleTrigger = 0;
    int sequenceTrigger = 0;
    int width = 128; ///< of a frame
    int height = 128;
    int spare = 0; ///< stored, and used by nobody

    // Not stored
    bool isLineCamera = false; ///< by the device's type
    int camera = 0;            ///< the library's number while the device is open
};
