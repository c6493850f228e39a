#pragma once

#include "drivers/dx/dx_batch_texts.h"
#include "drivers/kit/ui/commands_dialog.h"

/// The commands that the user sends to a recorder. GUI thread.
class DialogDXCommands : public DeviceCommandsDialog {
public:
    enum : int {
        IdComputationStart = 3841,
        IdComputationStop = 3843,
        IdComputationRestart = 3845,
        IdClearDisplay = 3846,
        IdAcknowledge = 3849,
        IdRecordingStart = 3853,
        IdRecordingStop = 3855,
        IdBatchSettings = 3793,
    };

    explicit DialogDXCommands(int deviceIndex);

protected:
    void SendCommand(const QByteArray& command, std::optional<Text> description) override;
};

/// The batch texts that the recorder holds.
class DialogDXBatchSettings : public XDialog {
public:
    enum : int {
        IdFirstHeader = 3851,
        IdSecondHeader = 3852,
        IdThirdHeader = 3854,
        IdBatch = 3856,
        IdLot = 3858,
    };

    DialogDXBatchSettings(DXBatchSettings& settings, bool isPModel);
};

/// Reads them, lets the user edit them and writes them back.
void DXEditBatchSettings(int index);
