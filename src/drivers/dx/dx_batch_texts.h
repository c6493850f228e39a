#pragma once

// Texts about a batch, which the recorder keeps with its data and prints. They wait for the recorder.

#include "drivers/kit/recorder/recorder_exchange.h"

#include <array>

/// The answer to `DEV_CMD_SET_BATCH_TEXT`.
DeviceStatus DXSendBatchTexts(const DriverCall& call);
/// The answer to `DEV_CMD_SEND_PROJECT_TEXT`: the recorder's message 8.
DeviceStatus DXSendProjectText(const DriverCall& call);

/// What the user edits in the recorder.
struct DXBatchSettings {
    std::array<QString, 3> headers; ///< Application, supervisor and manager, unless it is a P model.
    QString batch;
    int lot = 0;
    QByteArray rest; ///< What follows the lot number, and is written back as it was.
};

/// The answer that ended the dialogue: accepted, or else what the recorder said, which may be nothing.
RecorderReply ReadDXBatchSettings(int index, DXBatchSettings& settings);
RecorderReply WriteDXBatchSettings(int index, const DXBatchSettings& settings);
