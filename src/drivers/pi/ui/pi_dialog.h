#pragma once

#include "drivers/kit/thermal/ui/camera_dialog.h"
#include "drivers/pi/pi_settings.h"

/// The settings of a PI imager. GUI thread.
class DialogPIDevice : public CameraDialog {
public:
    enum : int {
        IdSerialNumber = 4310,
        IdEmissivity = 2776,
        IdTransmissivity = 2785,
        IdHasAmbientTemperature = 2757,
        IdAmbientTemperature = 4255,
        IdFocus = 3932,
    };

    explicit DialogPIDevice(int deviceIndex);

protected:
    void StoreCamera() override;

private:
    PIDeviceInfo& m_camera;
    PIDeviceInfo m_edited;
};

void RegisterPIDialog();
