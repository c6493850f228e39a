#pragma once

#include "drivers/kit/driver_with_settings.h"
#include "drivers/wits/wits_settings.h"
#include "engine/devices/table/device_types.h"

/// Exchanges records with well-site systems, which send theirs unasked. A poll takes the latest values.
class WITSDriver : public DriverWithSettings<WITSDeviceInfo> {
public:
    WITSDriver() : DriverWithSettings("WITS", {DeviceType::WITS}) {}

protected:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListAnalogOutputs(const DriverCall& call) override;
    DriverAnswer WriteOutputValue(const DriverCall& call) override;
    DriverAnswer WriteOutputs(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
