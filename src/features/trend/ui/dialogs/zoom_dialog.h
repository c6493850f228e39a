#pragma once

#include "features/trend/paint/interaction/graph_zoom.h"
#include "toolkit/dialogs/x_dialog.h"

/// Asks in which directions to zoom to a rubber band.
class ZoomDialog : public XDialog {
public:
    static constexpr int IdX = 2504;
    static constexpr int IdY = 2506;
    static constexpr int IdXY = 2508;
    static constexpr int IdAutomatic = 2672;
    static constexpr int IdExact = 2675;

    ZoomDialog();

    /// Neither direction after Cancel.
    ZoomChoice Ask();

private:
    ZoomChoice m_choice;
};
