#include "toolkit/paint/di_bitmap.h"

#include "common/format.h"
#include "common/log/log.h"
#include "platform/path_mapper.h"

#include <QImageReader>
#include <QPainter>

#include <algorithm>

namespace {

void DrawStretched(QPainter& painter, const QImage& image, int x, int y, int width, int height)
{
    if (image.isNull())
        return;
    painter.save();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(QRect(x, y, width != 0 ? width : image.width(), height != 0 ? height : image.height()), image);
    painter.restore();
}

} // namespace

bool CDIBitmap::Load(const QString& path)
{
    if (path.isEmpty())
        return false;
    m_path = path;
    WriteTrace(Format("CDIBitmap::Load: %s", path));

    QImageReader reader(platform::MapPath(path));
    reader.setDecideFormatFromContent(true);
    const QImage image = reader.read();
    m_loaded = !image.isNull();
    if (!m_loaded) {
        WriteTrace(Format("Could not load bitmap: %s", path));
        return false;
    }
    m_image = image;
    m_maskColor.reset();
    return true;
}

bool CDIBitmap::LoadFromBytes(const QByteArray& content)
{
    const QImage image = QImage::fromData(content);
    m_loaded = !image.isNull();
    if (m_loaded) {
        m_image = image;
        m_maskColor.reset();
    }
    return m_loaded;
}

void CDIBitmap::Draw(QPainter& painter, int x, int y, int width, int height) const
{
    DrawStretched(painter, m_image, x, y, width, height);
}

void CDIBitmap::DrawTransparent(QPainter& painter, int x, int y, int width, int height, Color transparent)
{
    if (m_maskColor != transparent) {
        m_maskColor = transparent;
        m_masked = m_image.convertToFormat(QImage::Format_ARGB32);
        const QRgb key = qRgb(RedOf(transparent), GreenOf(transparent), BlueOf(transparent));
        for (int row = 0; row < m_masked.height(); ++row) {
            auto* pixels = reinterpret_cast<QRgb*>(m_masked.scanLine(row));
            std::replace(pixels, pixels + m_masked.width(), key, QRgb{0});
        }
    }
    DrawStretched(painter, m_masked, x, y, width, height);
}

float CDIBitmap::Aspect() const
{
    return GetHeight() != 0 ? static_cast<float>(GetWidth()) / static_cast<float>(GetHeight()) : 1;
}
