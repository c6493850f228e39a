#pragma once

#include "features/printing/paint/layout.h"
#include "toolkit/dialogs/x_dialog.h"

/// Paper, grid and frame mode of a layout, and the name of one of its pages.
class LayoutSetupDialog : public XDialog {
public:
    enum ControlId {
        IdClassic = 2672,
        IdMultiFrame = 2675,
        IdPageName = 2759,
        IdGridX = 2786,
        IdGridY = 2789,
        IdFrameMode = 2794,
        IdPaper = 3224,
        IdPortrait = 3225,
        IdLandscape = 3226,
        IdPageNumbers = 3886
    };

    LayoutSetupDialog(Layout preset, int page, bool modeLocked);

    Layout layout;

protected:
    bool OnValidate() override;

private:
    int m_paper = 0;
};
