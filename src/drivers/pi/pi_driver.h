#pragma once

#include "drivers/kit/thermal/camera_driver.h"
#include "drivers/pi/pi_camera.h"

/// The thermal imagers of the PI family, through their maker's library.
class PIDriver final : public CameraDriver<PIDeviceInfo> {
public:
    PIDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;

    std::vector<DeviceChannelInfo> ChannelsOf(const CameraSettings& settings) const override;
    void WriteValues(CameraSession& session, ScanRecord record) const override;

    DriverAnswer SetFocus(const DriverCall& call);
    /// Null while the device is closed.
    std::shared_ptr<PICamera> CameraOf(int index);
    /// Of those that are open, each has its own. Nothing when all are taken.
    std::optional<int> FreeSlot();

    std::mutex m_mutex;
    std::map<int, std::shared_ptr<PICamera>> m_cameras;
};
