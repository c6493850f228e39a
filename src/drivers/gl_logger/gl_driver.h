#pragma once

#include "drivers/gl_logger/gl_settings.h"
#include "drivers/kit/driver_with_settings.h"

/// The data loggers GL240, GL840, GLT400 and GL100, on the network, a serial line or the USB bus.
class GLDriver : public DriverWithSettings<GLDeviceInfo> {
public:
    GLDriver();

    static const std::vector<DeviceType>& Types();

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

    DriverAnswer ListDigitalOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer SwitchDigitalOutputs(const DriverCall&) override { return DEV_STATUS_CONTINUE; }
    DriverAnswer OtherCommand(const DriverCall& call) override;
};
