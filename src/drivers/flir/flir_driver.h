#pragma once

#include "drivers/flir/flir_thread.h"
#include "drivers/kit/thermal/camera_driver.h"

/// FLIR cameras: the A325 on Ethernet over GigE Vision, all others through the maker's control.
class FlirDriver final : public CameraDriver<FlirSettings> {
public:
    FlirDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer GetChannelNames(const DriverCall& call) override;
    DriverAnswer GetDeviceInfo(const DriverCall& call) override;
    DriverAnswer Open(const DriverCall& call) override;
    DriverAnswer Close(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer GetData(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;
    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;

    DriverAnswer GetWindowFrame(const DriverCall& call);
    /// Null while the device is closed.
    std::shared_ptr<FlirThread> CameraOf(int index);

    std::mutex m_mutex;
    std::map<int, std::shared_ptr<FlirThread>> m_cameras;
};
