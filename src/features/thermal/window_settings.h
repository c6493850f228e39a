#pragma once

// What thermal windows are opened with, and window layouts keep. Plain values.

#include "features/thermal/profile_settings.h"

#include <QStringList>
#include <QUuid>

struct ThermalWindowSettings {
    QString source; ///< the name of the camera or, of recorded images, of their file
    bool locked = false;
    float zoom = 1;
    float scaleMin = 0;
    float scaleMax = 100;
    Flags<ThermalDisplayFlag> displayFlags = ThermalDisplayFlag::FitToWindow;
    int paletteIndex = 0;
    float averagePlus = 10;
    float averageMinus = 10;
    QUuid identity; ///< by which the profiles of a layout find their image
};

struct ThermalProfileSettings {
    ProfileSettings profile; ///< its lines as yet without samples
    QStringList devices;     ///< the camera of each line; empty for that of the source
    QUuid source;            ///< the thermal window whose images it follows
};
