#pragma once

#include "drivers/ir_demo/idf_file.h"
#include "drivers/kit/thermal/camera_driver.h"

struct IRDemoSettings : CameraSettings {
    IRDemoSettings();

    void Read(LocalLinesReader& reader) override;
    void Write(LocalLinesWriter& writer) const override;
    /// Takes size and colour scale over. False for a sequence that cannot be used.
    bool ReadHeader();

    QString fileName; ///< in the program's folder "IRDemo"
    IDFHeader header;
};

/// The device type IRDEMO: replays a sequence of thermal images as if a camera delivered them, one with every poll.
class IRDemoDriver final : public CameraDriver<IRDemoSettings> {
public:
    IRDemoDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;
};
