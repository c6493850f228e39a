#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/mx_mw/mx/mx_outputs.h"
#include "drivers/mx_mw/mx/mx_settings.h"

/// The data acquisition unit MX100, through its maker's library (mx_library.h). Its channels are the inputs of its
/// modules.
class MXDriver : public OutputWriterDriver<DriverWithSettings<MXDeviceConfig>, MXOutputWriter> {
public:
    MXDriver();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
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
