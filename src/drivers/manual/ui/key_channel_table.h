#pragma once

#include "drivers/manual/key_channels.h"
#include "engine/devices/commands/device_command.h"
#include "toolkit/lists/x_list_ctrl.h"

/// The table of a manual-entry device's channels. The mode tells which cells can be edited. GUI thread.
class KeyChannelTable : public XListCtrl {
public:
    enum Column : int {
        Number,
        Name,
        Value,
        Unit
    };

    KeyChannelTable(KeyChannels channels, DeviceDialogMode mode);

    void SetChannels(KeyChannels channels);
    /// With all that has been typed. A value that is no number is left out.
    const KeyChannels& ReadBack();
    /// The first text among the values that is no number.
    std::optional<QString> FindWrongValue();

private:
    const DeviceDialogMode m_mode;
    KeyChannels m_channels;
};
