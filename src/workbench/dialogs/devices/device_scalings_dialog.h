#pragma once

#include "engine/devices/table/device_scaling.h"
#include "toolkit/dialogs/x_dialog.h"

class DialogListCtrl;

/// A table of channel scalings. Set the fields, and read `scalings` only after IdOk.
class DialogDeviceScalings : public XDialog {
public:
    static constexpr int IdList = 4049;
    static constexpr int IdMove = 4292;

    explicit DialogDeviceScalings(QWidget* parent = nullptr);

    std::vector<DeviceScalingInfo> scalings;
    bool readOnly = false;
    bool moveNames = true;

protected:
    void OnInitDialog() override;
    void OnOK() override;

private:
    void ShowScalingRow(int row);
    void ShowScalings();
    void ApplyScalingList();
    void OnColumnCommand(int column);
    void OnMoveScalings();

    DialogListCtrl* m_list;
};
