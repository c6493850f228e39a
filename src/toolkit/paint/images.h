#pragma once

// Image files and the look of disabled images. Any thread.

#include "common/geometry/color.h"

#include <QImage>

#include <vector>

/// The stored format index. A negative one means PNG.
enum class ImageFormat : int {
    Bmp = 0,
    Jpeg = 1,
    Gif = 2,
    Tiff = 3,
    Png = 4
};

struct ImageOptions {
    static constexpr int DefaultQuality = 92;

    ImageFormat format = ImageFormat::Png;
    int quality = DefaultQuality;  ///< of a JPEG, up to 100; 0 means the default
    bool whiteTransparent = false; ///< gives a PNG, whatever the format
};

/// A white image to paint on; null when there is no memory for it.
QImage NewPicture(QSize size);

/// Encodes an image into memory. A failure is logged, and leaves the buffer as it was.
bool CaptureDCToImage(const QImage& image, QByteArray& buffer, const ImageOptions& options = {});
/// The same into a file. A failure is logged, and leaves an older file as it was.
bool CaptureDCToImage(const QImage& image, const QString& fileName, const ImageOptions& options = {});

/// A null image when the file cannot be read or is no image.
QImage LoadImageFileToBitmap(const QString& fileName);

/// The colour that stands for "transparent" in images without an alpha channel.
inline constexpr Color TransparentColor = Rgb(255, 0, 255);

/// The disabled look: a light grey of low contrast. The transparent colour stays.
Color GrayOutPixel(Color color);
[[nodiscard]] QImage GrayOutBitmap(const QImage& image);

/// Cuts a strip into square images, with the transparent colour turned into alpha.
std::vector<QImage> CreateImageListFromBitmap(const QImage& strip, bool greyed = false);
