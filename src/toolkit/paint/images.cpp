#include "toolkit/paint/images.h"

#include "common/busy.h"
#include "common/files/file_content.h"
#include "common/log/log.h"
#include "platform/file_error.h"
#include "platform/zeroed_memory.h"
#include "toolkit/paint/qt_geometry.h"

#include <QBuffer>

#include <gif_lib.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

namespace {

constexpr std::array<const char*, 5> FormatNames{"BMP", "JPEG", "GIF", "TIFF", "PNG"};

template <class Change>
QImage WithEachPixel(const QImage& source, Change change)
{
    QImage image = source.convertToFormat(QImage::Format_ARGB32);
    for (int y = 0; y < image.height(); ++y) {
        auto* row = reinterpret_cast<QRgb*>(image.scanLine(y));
        std::transform(row, row + image.width(), row, change);
    }
    return image;
}

QImage WithTransparent(const QImage& image, Color color)
{
    const QRgb opaque = ToQColor(color).rgb();
    return WithEachPixel(image, [opaque](QRgb pixel) { return pixel == opaque ? pixel & RGB_MASK : pixel; });
}

int AppendGifBytes(GifFileType* gif, const GifByteType* bytes, int count)
{
    static_cast<QByteArray*>(gif->UserData)->append(reinterpret_cast<const char*>(bytes), count);
    return count;
}

/// Qt reads GIF files but writes none.
std::optional<QByteArray> EncodeGif(const QImage& source)
{
    constexpr int BitsPerPixel = 8;
    QImage image =
        source.convertToFormat(QImage::Format_RGB32).convertToFormat(QImage::Format_Indexed8, Qt::ThresholdDither);
    std::array<GifColorType, 1 << BitsPerPixel> colors{};
    std::ranges::transform(image.colorTable(), colors.begin(), [](QRgb color) {
        return GifColorType{GifByteType(qRed(color)), GifByteType(qGreen(color)), GifByteType(qBlue(color))};
    });
    const ColorMapObject map{static_cast<int>(colors.size()), BitsPerPixel, false, colors.data()};

    QByteArray bytes;
    int error = 0;
    GifFileType* gif = EGifOpen(&bytes, AppendGifBytes, &error);
    if (!gif)
        return std::nullopt;
    bool written = EGifPutScreenDesc(gif, image.width(), image.height(), BitsPerPixel, 0, &map) == GIF_OK &&
                   EGifPutImageDesc(gif, 0, 0, image.width(), image.height(), false, nullptr) == GIF_OK;
    for (int y = 0; written && y < image.height(); ++y)
        written = EGifPutLine(gif, image.scanLine(y), image.width()) == GIF_OK;
    const bool closed = EGifCloseFile(gif, &error) == GIF_OK;
    return written && closed ? std::optional(bytes) : std::nullopt;
}

std::optional<QByteArray> Encode(const QImage& image, const ImageOptions& options)
{
    const bool png = options.whiteTransparent || static_cast<int>(options.format) < 0;
    const ImageFormat format = png ? ImageFormat::Png : options.format;
    if (image.isNull() || static_cast<std::size_t>(format) >= FormatNames.size())
        return std::nullopt;
    if (format == ImageFormat::Gif)
        return EncodeGif(image);

    constexpr int EncoderDefault = -1;
    const int jpegQuality = options.quality == 0 ? ImageOptions::DefaultQuality : options.quality;
    const QImage output = options.whiteTransparent ? WithTransparent(image, Rgb(255, 255, 255)) : image;
    QBuffer buffer;
    const bool saved = output.save(&buffer, FormatNames[static_cast<std::size_t>(format)],
                                   format == ImageFormat::Jpeg ? jpegQuality : EncoderDefault);
    return saved ? std::optional(buffer.data()) : std::nullopt;
}

/// The windows are not to stand still.
void WorkBeside(const std::function<void()>& work)
{
    DoLongWork("Saving picture...", BusyFlag::NoCancel, [&](const WorkReport&) { work(); });
}

void WorkBesideIfLarge(const QImage& image, const std::function<void()>& work)
{
    constexpr qsizetype LargeImageBytes = 4 << 20;
    if (image.sizeInBytes() < LargeImageBytes)
        work();
    else
        WorkBeside(work);
}

} // namespace

QImage NewPicture(QSize size)
{
    QImage picture(size, QImage::Format_RGB32);
    if (picture.isNull())
        return picture;
    WorkBesideIfLarge(picture, [&] {
        platform::FetchPages(picture.bits(), static_cast<std::size_t>(picture.sizeInBytes()));
        // Under some hypervisors, the first use of each page costs more than its fetching.
        picture.fill(Qt::white);
    });
    return picture;
}

bool CaptureDCToImage(const QImage& image, QByteArray& buffer, const ImageOptions& options)
{
    std::optional<QByteArray> bytes;
    WorkBesideIfLarge(image, [&] { bytes = Encode(image, options); });
    if (bytes)
        buffer = *bytes;
    else
        WriteLogLine("CaptureDCToImage");
    return bytes.has_value();
}

bool CaptureDCToImage(const QImage& image, const QString& fileName, const ImageOptions& options)
{
    bool saved = false;
    std::pair error{0, platform::FileError::None};
    // A busy disk may take its time over the smallest file.
    WorkBeside([&] {
        const std::optional<QByteArray> bytes = Encode(image, options);
        saved = bytes && WriteWholeFile(fileName, *bytes);
        error = {platform::LastErrorCode(), platform::LastFileError()};
    });
    if (saved)
        return true;
    WriteLogLine("CaptureDCToImage: " + fileName);
    return platform::FailWith(error.first, error.second); // for the caller, who tells the user why
}

QImage LoadImageFileToBitmap(const QString& fileName)
{
    return QImage::fromData(ReadWholeFile(fileName).value_or(QByteArray()));
}

Color GrayOutPixel(Color color)
{
    constexpr int Middle = 127;
    constexpr int Brightness = 101;
    constexpr double Contrast = 0.4;
    if (color == TransparentColor)
        return color;
    const int grey = std::clamp((RedOf(color) + GreenOf(color) + BlueOf(color)) / 3, 50, 234);
    const int value = static_cast<int>(std::floor((grey + Brightness - Middle) * Contrast)) + Middle;
    return Rgb(value, value, value);
}

QImage GrayOutBitmap(const QImage& image)
{
    return WithEachPixel(image, [](QRgb pixel) {
        const Color grey = GrayOutPixel(Rgb(qRed(pixel), qGreen(pixel), qBlue(pixel)));
        return qRgba(RedOf(grey), GreenOf(grey), BlueOf(grey), qAlpha(pixel));
    });
}

std::vector<QImage> CreateImageListFromBitmap(const QImage& strip, bool greyed)
{
    const QImage masked = WithTransparent(greyed ? GrayOutBitmap(strip) : strip, TransparentColor);
    const int side = masked.height();
    std::vector<QImage> images;
    for (int left = 0; side > 0 && left + side <= masked.width(); left += side)
        images.push_back(masked.copy(left, 0, side, side));
    return images;
}
