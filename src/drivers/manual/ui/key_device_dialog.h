#pragma once

#include "drivers/kit/ui/device_dialog.h"
#include "drivers/manual/key_channels.h"

class KeyChannelTable;

/// The settings of a manual-entry device, with a table of channels that the caller gives and takes. While the device
/// is in use only the values can be edited. GUI thread.
class DialogKeyDrv : public DeviceDialog {
public:
    enum : int {
        IdActive = 2704,
        IdSpecifier = 2706,
        IdChannelCount = 3515,
        IdComment = 2720,
        IdTable = 4049,
        IdLoad = 3355,
        IdSave = 3356,
    };

    DialogKeyDrv(int deviceIndex, KeyChannels shown, DeviceDialogMode mode);

    const KeyChannels& Channels();

protected:
    void OnOK() override;
    bool CheckInterface() override { return true; }

private:
    bool HasOnlyNumbers();
    void ChangeChannelCount(int count);
    void LoadSetup();

    KeyChannelTable* m_table;
    Field<XComboBox> m_count;
};

void RegisterKeyDriverDialogs();
