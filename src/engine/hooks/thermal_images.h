#pragma once

#include "common/time/time_value.h"

#include <QStringList>

class CProject;

/// The images of infrared cameras. Unconnected, there are none.
class ThermalImages {
public:
    virtual ~ThermalImages() = default;

    /// Runs an alarm action from its parameter lines. GUI thread; others post MF_CMD_IR_IMAGE_ACTION.
    virtual void ThermoImageAction(CProject&, const QString& /*parameters*/) {}
    /// Takes the values of the project's zones from the cameras' current images, from the last zone set down to
    /// `firstSet`. GUI thread.
    virtual void RefreshThermalZones(CProject&, int /*firstSet*/ = 0) {}
    /// Drops the zone sets whose windows have closed. GUI thread.
    virtual void RemoveMarkedThermalZones(CProject&) {}
    /// Cuts the images of a time range out of an image file. True when that was done.
    virtual bool RemoveImages(const QString& /*imageFile*/, TimeValue /*from*/, TimeValue /*to*/) { return false; }
    /// The image files that belong to a data file. Any thread.
    virtual QStringList ListIRImageFiles(const CProject&, const QString& /*dataFile*/) { return {}; }
    /// Names the image file of each camera after the online data file, and with `tellDevices` has it used at once.
    virtual void SetIRImageFileNames(CProject&, bool /*tellDevices*/) {}
};
