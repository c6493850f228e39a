#pragma once

#include "drivers/infratec/infratec_settings.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"

/// The settings of an InfraTec camera, whose source was chosen when it was added. GUI thread.
class DialogInfraTecDevice : public CameraDialog {
public:
    static constexpr int IdSource = 4331;

    explicit DialogInfraTecDevice(int deviceIndex);

protected:
    void StoreCamera() override;

private:
    InfraTecSettings& m_camera;
};

void RegisterInfraTecDialog();
