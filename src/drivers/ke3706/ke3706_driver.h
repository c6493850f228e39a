#pragma once

#include "drivers/cards/card_driver.h"
#include "drivers/ke3706/ke3706_outputs.h"
#include "drivers/ke3706/ke3706_settings.h"
#include "drivers/kit/output_driver.h"

/// The system switch and multimeter 3706, with up to six cards.
class KE3700Driver : public OutputWriterDriver<CardDriver<KE3700SetupInfo>, KE3700OutputWriter> {
public:
    KE3700Driver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
