#pragma once

#include "toolkit/dialogs/x_dialog.h"

class CProject;
class DialogListCtrl;
struct Channel;

/// The analog outputs that follow a channel's value. OK writes into the channel.
class DialogChannelOutput : public XDialog {
public:
    static constexpr int IdList = 4049;

    enum ListColumn {
        Slot,
        Name,
        Scaling,
        InputLow,
        InputHigh,
        OutputLow,
        OutputHigh,
        UseDeadBand,
        DeadBand,
    };

    /// With `ownDevicesOnly`, only outputs of the devices that the project uses are offered.
    DialogChannelOutput(const CProject& project, Channel& channel, bool ownDevicesOnly);

protected:
    void OnOK() override;

private:
    Channel& m_channel;
    DialogListCtrl* m_list;
};
