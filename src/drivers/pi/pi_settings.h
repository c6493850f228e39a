#pragma once

#include "drivers/kit/thermal/camera_settings.h"

struct PIDeviceInfo : CameraSettings {
    static constexpr float LastFocus = 100;

    PIDeviceInfo();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;

    QString serialNumber = "0"; ///< of the camera; 0: any
    float focus = 50;           ///< position of its motor
    float emissivity = 1;
    float transmissivity = 1;
    bool hasAmbientTemperature = false; ///< otherwise the library finds it
    float ambientTemperature = 20;
};
