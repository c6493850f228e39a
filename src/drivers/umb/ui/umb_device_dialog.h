#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/kit/ui/marked_list_ctrl.h"
#include "drivers/umb/umb_settings.h"

/// The channels that a sensor offers. The marked ones are recorded.
class UMBChannelList : public MarkedListCtrl {
public:
    UMBChannelList();

    void Show(const std::vector<UMBChannelInfo>& channels);
    void TakeMarks(std::vector<UMBChannelInfo>& channels) const;

    bool readOnly = false;

protected:
    bool OnColumnClick(int column) override;
    bool CanEditCell(int, int) override { return !readOnly; }
};

/// The settings of a sensor. GUI thread.
class DialogUMBDevice : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdClass = 4028,
        IdComment = 2720,
        IdList = 2959,
        IdAutoDetect = 3590,
    };

    explicit DialogUMBDevice(int deviceIndex);

protected:
    void StoreSettings() override;
    void PrepareTest() override;
    void OnCancel() override;

private:
    void AutoDetect();
    bool FindClass();

    UMBDeviceSettings m_settings;
    const int m_oldClass;
    UMBChannelList* m_list;
};

void RegisterUMBDialogs();
