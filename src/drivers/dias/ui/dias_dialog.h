#pragma once

#include "drivers/dias/dias_settings.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"

/// The settings of a DIAS camera. GUI thread.
class DialogDiasDevice : public CameraDialog {
public:
    enum : int {
        IdCamera = 3214,
        IdAveraging = 4254,
        IdFrames = 3984,
        IdRange = 4132,
        IdAmbientTemperature = 4255,
        IdSingleTrigger = 4133,
        IdSequenceTrigger = 4134,
    };

    explicit DialogDiasDevice(int deviceIndex);

protected:
    void StoreCamera() override;
    bool PrepareZoneWindow() override;

private:
    void AddMeasurementSettings(Form form);

    DiasSettings& m_camera;
    DiasSettings m_edited;
};

void RegisterDiasDialog();
