#pragma once

#include "common/geometry/color.h"

#include <QImage>
#include <QString>

#include <optional>

class QPainter;

/// The picture of an image file. Any thread, one at a time.
class CDIBitmap {
public:
    /// Takes any format that Qt decodes, whatever the extension. After a failure the previous picture is still drawn.
    bool Load(const QString& path);
    /// The same from the content of a file.
    bool LoadFromBytes(const QByteArray& content);

    /// A width or height of 0 means the picture's own.
    void Draw(QPainter& painter, int x, int y, int width = 0, int height = 0) const;
    /// Leaves out the pixels of exactly that colour.
    void DrawTransparent(QPainter& painter, int x, int y, int width, int height, Color transparent);

    /// Whether the last Load() succeeded.
    bool IsLoaded() const { return m_loaded; }
    const QString& FilePath() const { return m_path; }
    const QImage& Image() const { return m_image; }
    int GetWidth() const { return m_image.width(); }
    int GetHeight() const { return m_image.height(); }
    /// Width by height; 1 without a picture.
    float Aspect() const;

private:
    QString m_path;
    QImage m_image;
    QImage m_masked;
    std::optional<Color> m_maskColor;
    bool m_loaded = false;
};
