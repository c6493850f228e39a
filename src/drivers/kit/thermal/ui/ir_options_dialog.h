#pragma once

#include "engine/thermal/thermo_view_settings.h"
#include "toolkit/dialogs/x_dialog.h"

/// How a camera's images are turned, overlaid and scaled. Changes `image` on OK. GUI thread.
class DialogIRDeviceOptions : public XDialog {
public:
    enum : int {
        IdOverlay = 4286,
        IdOverlayFile = 4285,
        IdBrowse = 3965,
        IdTransparency = 3205,
        IdFlipHorizontal = 4277,
        IdFlipVertical = 4278,
        IdRotateLeft = 4316,
        IdRotateRight = 4317,
        IdPixelAxes = 3094,
        IdUserAxes = 3095,
        IdXFirst = 4284,
        IdXLast = 3603,
        IdYFirst = 3641,
        IdYLast = 3605,
        IdXDivisions = 4270,
        IdYDivisions = 4271,
        IdInvalidColor = 3266,
    };

    explicit DialogIRDeviceOptions(ThermoViewSettings& image);
};
