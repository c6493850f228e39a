#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/table/device_types.h"

/// The DL scopes. They are not polled: a recorded waveform is fetched from their memory.
class DLDriver : public Driver {
public:
    DLDriver() : Driver("DLDriver", {DeviceType::DL708, DeviceType::DL716}) {}

protected:
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall&) override { return DEV_STATUS_ERROR; }
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
