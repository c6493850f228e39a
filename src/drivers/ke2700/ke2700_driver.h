#pragma once

#include "drivers/cards/card_driver.h"
#include "drivers/ke2700/ke2700_outputs.h"
#include "drivers/ke2700/ke2700_settings.h"
#include "drivers/kit/output_driver.h"

/// The multimeters 2700, 2701 and 2750 with their scanner cards.
class KE2700Driver : public OutputWriterDriver<CardDriver<KE2700SetupInfo>, KE2700OutputWriter> {
public:
    KE2700Driver();

    static const std::vector<DeviceType>& Types();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
