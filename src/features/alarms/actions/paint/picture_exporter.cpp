#include "features/alarms/actions/paint/picture_exporter.h"

#include "common/connector.h"
#include "common/files/file_content.h"
#include "common/files/lost_drives.h"
#include "common/files/paths.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/log.h"
#include "common/prompts.h"
#include "common/strings/string_lists.h"
#include "common/time/time_text.h"
#include "engine/acquisition/engine/zel.h"
#include "engine/settings/messages/messages.h"
#include "features/alarms/actions/image_export_queue.h"
#include "features/alarms/actions/paint/thermal_renderer.h"
#include "platform/file_error.h"
#include "toolkit/paint/fonts.h"
#include "toolkit/paint/images.h"

#include <QPainter>
#include <QSet>

namespace {

constexpr QSize Margins(90, 50);
constexpr int PixelYAxisWidth = 70;
constexpr int StampHeight = -11;
constexpr int StampWeight = 100;

ThermalRenderOptions RenderOptions(const AAMImageExportInfo& image)
{
    return {.pixelYAxis = image.drawOptions.Has(ImageExportOption::PixelYAxis),
            .offsetToAverage = image.rendererOption800,
            .fixedScale = image.scaleLow != image.scaleHigh,
            .scaleLow = image.scaleLow,
            .scaleHigh = image.scaleHigh,
            .palette = image.palette};
}

QSize PictureSize(QSize camera, const AAMImageExportInfo& image)
{
    const float factor = static_cast<float>(image.scalePercent) / 100;
    const auto scaled = [factor](int pixels) { return static_cast<int>(static_cast<float>(pixels) * factor); };
    const int axisWidth = image.drawOptions.Has(ImageExportOption::PixelYAxis) ? PixelYAxisWidth : 0;
    return QSize(scaled(camera.width()) + axisWidth, scaled(camera.height())) + Margins;
}

void DrawTimeStamp(QPainter& painter, QPoint place, TimeValue dataTime)
{
    const QString stamp = FormatDateTime(dataTime != 0 ? dataTime : TheEngine().PublishedClock());
    painter.setFont(MakeFont("Tahoma", StampHeight, StampWeight));
    const QRect box(place, painter.fontMetrics().size(Qt::TextSingleLine, stamp));
    painter.fillRect(box, Qt::white);
    painter.setPen(Qt::black);
    painter.drawText(box, Qt::AlignLeft | Qt::AlignTop, stamp);
}

void Paint(QImage& picture, ThermalRenderer& renderer, const AAMImageExportInfo& image)
{
    picture.fill(Qt::white);
    // A painter of its own, which a failure may leave in any state.
    Guarded("Image export tvd.Draw", [&] {
        QPainter painter(&picture);
        renderer.Draw(painter, picture.rect());
    });
    QPainter painter(&picture);
    if (image.drawOptions.Has(ImageExportOption::TimeStamp))
        DrawTimeStamp(painter, {image.stampX, image.stampY}, renderer.DataTime());
}

class PictureExporter : public ImageExporter {
public:
    bool Export(int device, const AAMImageExportInfo& image) override
    {
        const std::unique_ptr<ThermalRenderer> renderer = Connected<ThermalRenderers>().CreateRenderer(device);
        const QSize size = PictureSize(renderer ? renderer->ImageSize() : QSize(0, 0), image);
        WriteTrace(Format("%d,%d\n%s", size.width(), size.height(), image.targetPaths), "Image export");
        if (!renderer || !renderer->Prepare(RenderOptions(image))) {
            WriteTrace("Image export error: Invalid buffer");
            return false;
        }
        QImage picture(size, QImage::Format_RGB32);
        if (picture.isNull())
            return false;
        Paint(picture, *renderer, image);
        QByteArray content;
        if (!CaptureDCToImage(picture, content, {.format = static_cast<ImageFormat>(image.imageFormat)}))
            return false;
        for (const QString& path : SplitString(image.targetPaths, u';'))
            Write(path, content);
        return true;
    }

private:
    /// With a picture for each scan, a folder that is gone would soon fill the log.
    void Write(const QString& path, const QByteArray& content)
    {
        const QString folder = GetFileDirectory(path);
        if (!HasUnmountedDrive(folder) && WriteWholeFile(path, content)) {
            m_failing.remove(folder);
        } else if (!m_failing.contains(folder)) {
            const QString reason = FormatErrorText(platform::LastErrorCode());
            WriteLogLine(Format("Pictures cannot be saved as %s: %s", path, reason));
            AddDeviceMessage(MessageKind::DiskWriteError, path);
            m_failing.insert(folder);
        }
    }

    QSet<QString> m_failing; ///< folders
};

} // namespace

std::shared_ptr<void> RegisterImageExport()
{
    // Outlives the connection, since the action thread may be in the middle of an export.
    static PictureExporter exporter;
    return std::make_shared<Connection<ImageExporter>>(exporter);
}
