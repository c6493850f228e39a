#include "features/thermal/paint/camera_pictures.h"

#include "common/connector.h"
#include "engine/devices/table/driver_settings.h"
#include "features/alarms/actions/paint/thermal_renderer.h"
#include "features/thermal/paint/thermal_image_renderer.h"
#include "toolkit/paint/qt_geometry.h"

namespace {

class CameraPicture : public ThermalRenderer {
public:
    explicit CameraPicture(int device)
    {
        CopyDeviceUpdateInfo(device, m_renderer.record);
        if (m_renderer.record.frameBuffer)
            m_hasImage = m_renderer.record.frameBuffer->CopyTo(m_renderer.frame);
        m_renderer.frozen = true;
    }

    QSize ImageSize() const override
    {
        return m_hasImage ? QSize(m_renderer.frame.width, m_renderer.frame.height)
                          : QSize(m_renderer.record.width, m_renderer.record.height);
    }

    TimeValue DataTime() const override { return m_renderer.frame.time; }

    bool Prepare(const ThermalRenderOptions& options) override
    {
        using enum ThermalDisplayFlag;
        ThermoViewSettings& record = m_renderer.record;
        record.displayFlags.Assign(PixelYAxis, options.pixelYAxis);
        record.displayFlags.Assign(ScaleAroundAverage, options.offsetToAverage);
        record.displayFlags.Assign(ScaleGiven, options.fixedScale);
        record.scaleMax = record.averagePlus = options.scaleHigh;
        record.scaleMin = record.averageMinus = options.scaleLow;
        record.paletteIndex = options.palette;
        m_renderer.Init();
        m_renderer.overlayTexts = ReadOverlayCommands(record, true);
        return m_hasImage;
    }

    void Draw(QPainter& painter, const QRect& picture) override
    {
        m_renderer.Draw(painter, ToRect(picture), ThermalOutput::PictureFile);
    }

private:
    ThermoImageRenderer m_renderer;
    bool m_hasImage = false;
};

class CameraPictures : public ThermalRenderers {
public:
    std::unique_ptr<ThermalRenderer> CreateRenderer(int device) override
    {
        return GetDeviceSettingsRecord(device) ? std::make_unique<CameraPicture>(device) : nullptr;
    }
};

} // namespace

std::shared_ptr<void> RegisterCameraPictures()
{
    // Outlives the connection, since the action thread may be in the middle of an export.
    static CameraPictures pictures;
    return std::make_shared<Connection<ThermalRenderers>>(pictures);
}
