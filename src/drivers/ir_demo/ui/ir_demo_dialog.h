#pragma once

#include "drivers/ir_demo/ir_demo_driver.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"

/// Chooses the sequence that a replay camera shows. GUI thread.
class DialogIRDemoDevice : public CameraDialog {
public:
    static constexpr int IdSequence = 3797;

    explicit DialogIRDemoDevice(int deviceIndex);

protected:
    void StoreCamera() override;
    bool PrepareZoneWindow() override;

private:
    IRDemoSettings& m_camera;
    QString m_fileName;
};

void RegisterIRDemoDialog();
