#pragma once

#include "common/files/file_retention_rule.h"
#include "common/flags.h"

#include <QString>

#include <cstdint>

enum class ImageExportOption : std::uint32_t {
    PixelYAxis = 0x1, ///< makes the picture 70 pixels wider
    TimeStamp = 0x2,
};

/// A negative value means PNG.
enum class ImageExportFormat : int {
    Bmp = 0,
    Jpeg = 1,
    Gif = 2,
    Tiff = 3,
    Png = 4,
};

/// How a camera's image is saved as a picture.
struct AAMImageExportInfo {
    QString targetPaths = {}; ///< separated by ';'
    QString pathMasks = {};   ///< the same for any time, with wildcards
    Flags<ImageExportOption> drawOptions = {};
    int scalePercent = 0;
    float scaleHigh = 0; ///< equal limits leave the colour scale automatic
    float scaleLow = 0;
    int palette = 0;
    int stampX = 0; ///< pixels from the top left corner
    int stampY = 0;
    ImageExportFormat imageFormat = ImageExportFormat::Bmp;
    FileRetentionRule cleanup = {};
    bool rendererOption800 = false;
};
