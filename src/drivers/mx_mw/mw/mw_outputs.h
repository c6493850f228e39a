#pragma once

#include "drivers/kit/recorder/output_commands.h"

class MWOutputWriter : public OutputCommandWriter {
protected:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
    /// "E1 002" comes for a value that the output has already.
    bool IsAcceptance(QByteArrayView line) override { return line.startsWith("E0") || line.startsWith("E1 002"); }
};
