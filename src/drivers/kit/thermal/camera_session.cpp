#include "drivers/kit/thermal/camera_session.h"

#include "common/time/clock.h"

CameraSession::CameraSession(const ThermoViewSettings& settings, std::unique_ptr<FrameSource> frameSource)
    : m_image(settings), m_source(std::move(frameSource))
{
    m_image.ComputeZoneOverlaps();
    m_frame.width = m_image.width;
    m_frame.height = m_image.height;
    m_frame.pixels.resize(m_image.FrameSize());
}

void CameraSession::Request()
{
    m_requestTime = GetPerformanceSeconds();
    m_source->Request();
}

DeviceStatus CameraSession::Take(double timeout)
{
    const DeviceStatus status = m_source->Take(m_frame.pixels);
    if (status == DEV_STATUS_DONE)
        ProcessFrame();
    else if (status == DEV_STATUS_BUSY &&
             GetPerformanceSeconds() - m_requestTime > m_source->Timeout().value_or(timeout))
        return DEV_STATUS_ERROR;
    return status;
}

void CameraSession::SetZones(const std::vector<ZoneInfo>& zones)
{
    m_image.zones = zones;
    m_image.ComputeZoneOverlaps();
}

void CameraSession::ProcessFrame()
{
    m_frame.time = GetLocalTimeSeconds();
    m_image.OrientFrame(m_frame.pixels);
    m_source->Complete(m_frame);
    // A recording holds what its file says of the pixels; replay does the rest.
    const std::optional<PixelFormat> rawFormat = m_source->RawFormat();
    if (rawFormat)
        m_image.ConvertFrame(m_frame.pixels, *rawFormat);
    m_recording.Store(m_frame);
    if (!rawFormat)
        m_image.ConvertFrame(m_frame.pixels);
    m_image.ApplyZoneEmissivity(m_frame.pixels);
    if (m_image.frameBuffer)
        m_image.frameBuffer->Store(m_frame);
}

const std::vector<ZoneValue>& CameraSession::ZoneValues()
{
    m_image.ComputeZoneValues(m_frame.pixels, m_values);
    return m_values;
}
