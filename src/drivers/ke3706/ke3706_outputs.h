#pragma once

#include "drivers/kit/recorder/output_commands.h"

/// The answer to `DEV_CMD_GET_DO_NAMES`: the lines of the mainframe, and the relays of its 3740 cards.
void ListKE3700DigitalOutputs(const DriverCall& call);

/// Confirms each change by a query behind it.
class KE3700OutputWriter : public OutputCommandWriter {
private:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
    bool IsAcceptance(QByteArrayView) override { return true; }
    bool IsAnswered(const DriverCall&) override { return true; }
    double AnswerTimeout(const DriverCall& call) override;
};
