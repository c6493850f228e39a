#pragma once

#include "drivers/cards/card_driver.h"
#include "drivers/ke3706/ke3706_outputs.h"
#include "drivers/ke3706/ke3706_settings.h"
#include "engine/devices/table/device_table.h"

/// The system switch and multimeter 3706, with up to six cards.
class KE3700Driver : public CardDriver<KE3700SetupInfo> {
public:
    KE3700Driver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    std::unique_ptr<SteppedPoll> StartPoll(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer WriteOutputs(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;

private:
    std::array<KE3700OutputWriter, MaxDevices + 1> m_outputWriters; ///< By device. Measurement thread.
};
