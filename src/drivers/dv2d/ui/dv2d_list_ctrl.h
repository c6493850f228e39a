#pragma once

#include "drivers/dv2d/dv2d_settings.h"
#include "toolkit/lists/x_list_ctrl.h"

/// The inputs of a 2-D field device: a device in each row and, for a field, its channel. GUI thread.
class DV2DListCtrl : public XListCtrl {
public:
    DV2DListCtrl(std::vector<DV2DInputDeviceInfo>& inputs, bool readOnly);

    static constexpr int DeviceColumn = 1;
    static constexpr int ChannelColumn = 2;

    void ShowChannels(bool show);
    void Fill();
    /// Into the inputs.
    void ReadBack();

protected:
    void OnCellChoiceSelected(int row, int column, int index) override;
    bool CanEditCell(int, int) override { return !m_readOnly; }

private:
    int DeviceOf(int row) const;
    void FillChannel(int row);

    std::vector<DV2DInputDeviceInfo>& m_inputs;
    const bool m_readOnly;
};
