#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/mx_mw/mw/mw_outputs.h"
#include "drivers/mx_mw/mw/mw_settings.h"

#include <map>

/// The data acquisition unit MW100, over its text commands. Its channels are the inputs of its modules, and then the
/// math channels.
class MWDriver : public DriverWithSettings<MWDeviceConfig> {
public:
    MWDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer KeepAlive(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer WriteOutputs(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;

private:
    std::map<int, MWOutputWriter> m_outputWriters; ///< By device. Measurement thread.
};
