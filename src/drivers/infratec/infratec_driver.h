#pragma once

#include "drivers/infratec/infratec_settings.h"
#include "drivers/kit/thermal/camera_driver.h"

/// Cameras of InfraTec, through their maker's library.
class InfraTecDriver final : public CameraDriver<InfraTecSettings> {
public:
    InfraTecDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;
};
