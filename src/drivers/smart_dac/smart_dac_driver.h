#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/kit/output_driver.h"
#include "drivers/smart_dac/smart_dac_outputs.h"
#include "drivers/smart_dac/smart_dac_settings.h"

/// The recorders GX10, GX20, GP10, GP20 and GM10, over their network protocol. Their channels are those of the modules,
/// and then the math and the communication channels.
class SmartDacDriver : public OutputWriterDriver<DriverWithSettings<SmartDacDeviceInfo>, SmartDacOutputWriter> {
public:
    SmartDacDriver();

    static const std::vector<DeviceType>& Types();

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Login(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;

    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;

    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;

    DriverAnswer OtherCommand(const DriverCall& call) override;
};
