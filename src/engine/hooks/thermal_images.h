#pragma once

#include <QString>

class CProject;

/// The windows with images of infrared cameras. Unconnected, there are none.
class ThermalImages {
public:
    virtual ~ThermalImages() = default;

    /// Runs an alarm action from its parameter lines. GUI thread; others post MF_CMD_IR_IMAGE_ACTION.
    virtual void ThermoImageAction(CProject&, const QString& /*parameters*/) {}
};
