#pragma once

#include "drivers/dv2d/dv2d_settings.h"
#include "drivers/kit/thermal/camera_driver.h"

/// The device type DV2D: a camera without hardware, whose images come from other devices or the custom library.
class DV2DDriver final : public CameraDriver<DV2DSettings> {
public:
    DV2DDriver();

private:
    DriverAnswer SetDefaults(const DriverCall& call) override;
    DriverAnswer CopySettings(const DriverCall& call, DeviceInterfaceData& target) override;
    DriverAnswer TestDevice(const DriverCall& call) override;
    DriverAnswer PrepareMeasurement(const DriverCall& call) override;
    DriverAnswer EndMeasurement(const DriverCall& call) override;
    DriverAnswer ListDigitalOutputs(const DriverCall& call) override;
    DriverAnswer SwitchDigitalOutputs(const DriverCall& call) override;
    DriverAnswer OtherCommand(const DriverCall& call) override;

    std::unique_ptr<FrameSource> OpenSource(const DriverCall& call, CameraSettings& settings) override;
    std::vector<DeviceChannelInfo> ChannelsOf(const CameraSettings& settings) const override;
    void WriteValues(CameraSession& session, ScanRecord record) const override;
    bool HasSameImages(const CameraSettings& settings, const CameraSettings& other) const override;

    DriverAnswer NoteNewImage(const DriverCall& call);

    std::mutex m_mutex;
    std::map<int, std::set<int>> m_newImages; ///< of each device, the inputs that have one
};

/// Size and encoding of the image. False, after telling the user of a missing library, when there can be none.
bool DetermineDV2DImageFormat(int index, DV2DSettings& settings);
/// Lets the custom library set the numbers of points. False when it leaves them to the user.
bool TakeLibraryMatrix(int index, DV2DSettings& settings);
/// Asks the custom library for channels of its own.
void UpdateExtraChannels(int index, DV2DSettings& settings);
