#pragma once

#include "drivers/cards/card_driver.h"
#include "drivers/m300/m300_settings.h"

/// The data acquisition system M300, with up to five modules, over VXI-11. It has no outputs.
class M300Driver : public CardDriver<M300SetupInfo> {
public:
    M300Driver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer SwitchDigitalOutputs(const DriverCall&) override { return DEV_STATUS_ERROR; }
    DriverAnswer ListAnalogOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer WriteOutputValue(const DriverCall&) override { return DEV_STATUS_ERROR; }
    DriverAnswer WriteOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
