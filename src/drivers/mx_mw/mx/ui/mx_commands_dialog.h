#pragma once

#include "drivers/kit/ui/commands_dialog.h"

/// The text commands that the user sends to an MX100. GUI thread.
class DialogMXCommands : public DeviceCommandsDialog {
public:
    enum : int {
        IdComputationStart = 3841,
        IdComputationStop = 3843,
        IdComputationRestart = 3845,
        IdDataClear = 3846,
        IdRelease = 3847,
        IdConfirm = 3849,
        IdReset = 3850,
        IdMemoryStart = 3853,
        IdMemoryStop = 3855,
        IdMemoryPause = 3857,
    };

    explicit DialogMXCommands(int deviceIndex);

protected:
    void SendCommand(const QByteArray& command, std::optional<Text> description) override;
};
