#pragma once

#include "drivers/dv2d/ui/dv2d_list_ctrl.h"
#include "drivers/kit/thermal/ui/camera_dialog.h"

/// The settings of a 2-D field device. GUI thread.
class DialogDV2DDevice : public CameraDialog {
public:
    enum : int {
        IdMode = 4028,
        IdInputCount = 3515,
        IdInputs = 4049,
        IdTrigger = 4133,
        IdUnit = 3021,
        IdAverage = 3915,
        IdIsolineCount = 3689,
        IdIsolineDistance = 4311,
        IdWidth = 3026,
        IdHeight = 3725,
        IdColumns = 3027,
        IdRows = 3726,
    };

    explicit DialogDV2DDevice(int deviceIndex);

protected:
    void StoreCamera() override;
    void StoreWhileMeasured() override;
    bool PrepareZoneWindow() override { return m_isUsable; }

private:
    void AddInputs(Form form);
    void AddField(Form form);
    void AddExtras(Form form);
    void ChangeMode();
    void ChangeInputCount();

    DV2DSettings& m_camera;
    DV2DSettings m_edited;
    int m_width;
    int m_height;
    int m_inputCount;
    bool m_trigger;
    bool m_isUsable = true;
    Field<XComboBox> m_mode;
    Field<XComboBox> m_count;
    DV2DListCtrl* m_list;
};

void RegisterDV2DDialog();
