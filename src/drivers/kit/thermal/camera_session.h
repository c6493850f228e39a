#pragma once

#include "engine/devices/commands/device_command.h"
#include "engine/devices/table/device_interface_data.h"
#include "engine/thermal/thermo_view_settings.h"

/// Takes the images of one opened camera. It belongs to the thread that polls, and neither function may wait: a
/// vendor's library that does gets a thread of its own.
class FrameSource {
public:
    virtual ~FrameSource() = default;

    /// Asks for the next image.
    virtual void Request() {}
    /// Puts it into `frame`, as the camera delivers it: `DEV_STATUS_DONE`, `DEV_STATUS_BUSY` until it is there, or
    /// `DEV_STATUS_ERROR`.
    virtual DeviceStatus Take(std::span<std::byte> frame) = 0;
    /// Adds to the image, once it is flipped and rotated.
    virtual void Complete(ThermalFrame&) {}
    /// For a camera whose raw pixels are encoded otherwise than the images that it shows and records.
    virtual std::optional<PixelFormat> RawFormat() const { return std::nullopt; }
    /// For a camera that has its own, in place of the device's. Seconds.
    virtual std::optional<double> Timeout() const { return std::nullopt; }
};

/// A camera while it is measured or shown: takes its images, turns them into temperatures and hands them on.
class CameraSession : public DriverData {
public:
    CameraSession(const ThermoViewSettings& settings, std::unique_ptr<FrameSource> frameSource);

    void Request();
    /// `DEV_STATUS_DONE` when a new image is in the frame buffer, and `DEV_STATUS_ERROR` after `timeout` seconds, too.
    DeviceStatus Take(double timeout);
    /// Those of a window that edits them.
    void SetZones(const std::vector<ZoneInfo>& zones);

    /// Of the last image. In the order of the measuring zones.
    const std::vector<ZoneValue>& ZoneValues();
    const ThermoViewSettings& Image() const { return m_image; }
    /// The last image, converted and corrected.
    const ThermalFrame& Frame() const { return m_frame; }
    /// The same as recordings store it. Any thread.
    const FrameBuffer& RecordingFrame() const { return m_recording; }
    FrameSource& Source() const { return *m_source; }

private:
    void ProcessFrame();

    ThermoViewSettings m_image;
    std::unique_ptr<FrameSource> m_source;
    ThermalFrame m_frame;
    FrameBuffer m_recording;
    std::vector<ZoneValue> m_values;
    double m_requestTime = 0;
};
