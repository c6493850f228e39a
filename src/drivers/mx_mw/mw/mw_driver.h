#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/mx_mw/mw/mw_outputs.h"
#include "drivers/mx_mw/mw/mw_settings.h"

/// The data acquisition unit MW100, over its text commands. Its channels are the inputs of its modules, and then the
/// math channels.
class MWDriver : public OutputWriterDriver<DriverWithSettings<MWDeviceConfig>, MWOutputWriter> {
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
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
