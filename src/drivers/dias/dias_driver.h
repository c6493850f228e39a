#pragma once

#include "drivers/dias/dias_settings.h"
#include "drivers/kit/thermal/camera_driver.h"

/// The line and area cameras of DIAS, through their maker's library.
class DiasDriver final : public CameraDriver<DiasSettings> {
public:
    DiasDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;

    std::vector<DeviceChannelInfo> ChannelsOf(const CameraSettings& settings) const override;
    void WriteValues(CameraSession& session, ScanRecord record) const override;
    bool HasSameImages(const CameraSettings& settings, const CameraSettings& other) const override;
};
