#pragma once

#include "engine/project/model/scan_layout.h"
#include "toolkit/dialogs/x_dialog.h"

/// How a thermal camera's image is written with each scan.
class DialogImageExportSettings : public XDialog {
public:
    enum Id {
        IdOldFiles = 2668,
        IdOffset = 2675,
        IdPalette = 3205,
        IdTimeX = 3603,
        IdTimeY = 3605,
        IdAddTime = 3691,
        IdScaledYAxis = 4283,
        IdScaling = 4287,
        IdMaximum = 4289,
        IdMinimum = 4290,
        IdBmp = 4387,
        IdJpg = 4388,
        IdAbsolute = 4404,
    };

    explicit DialogImageExportSettings(ImageExportSettings preset);

    ImageExportSettings settings;

private:
    void OnOldFiles();
};
