#pragma once

// The outputs of the instrument and of its cards. They can be written without a measurement.

#include "drivers/ke2700/ke2700_settings.h"
#include "drivers/kit/recorder/output_commands.h"

DeviceStatus ListKE2700DigitalOutputs(const DriverCall& call, const KE2700SetupInfo& settings);
DeviceStatus ListKE2700AnalogOutputs(const DriverCall& call, const KE2700SetupInfo& settings);

/// Clears the digital outputs of all cards. The device is selected.
void ResetKE2700DigitalOutputs(int index, const KE2700SetupInfo& settings);
/// After a reset, switches those on again that somebody wants on. The device is selected.
void RestoreKE2700DigitalOutputs(const DriverCall& call);

/// Writes the outputs of a card together.
class KE2700OutputWriter : public OutputCommandWriter {
protected:
    QByteArray TakeCommand(const DriverCall& call, DeviceOutputInfo& job) override;
    bool IsAcceptance(QByteArrayView line) override { return line.startsWith('0'); }
    bool IsAnswered(const DriverCall&) override { return true; }
    double AnswerTimeout(const DriverCall& call) override;
};
