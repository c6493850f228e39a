#pragma once

#include "drivers/kit/thermal/camera_settings.h"

struct InfraTecSettings : CameraSettings {
    InfraTecSettings();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;

    /// A source of that kind needs no time to start.
    bool IsSimulator() const { return sourceName.contains("SIMULATOR", Qt::CaseInsensitive); }

    QString sourceName; ///< by which the library knows the camera
    int source = -1;    ///< its place in the library's list while the device is open
};
