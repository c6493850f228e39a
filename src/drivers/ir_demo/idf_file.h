#pragma once

#include <QByteArray>
#include <QString>

#include <optional>

/// What the first block of an image sequence says of all of them: a header, then width x height floats in degrees.
struct IDFHeader {
    int headerLength = 0;
    int width = 0;
    int height = 0;
    int scaleMin = 0; ///< of the colours, in degrees
    int scaleMax = 0;

    std::int64_t FrameLength() const { return std::int64_t{width} * height * std::int64_t{sizeof(float)}; }
};

/// The sequences lie in the folder "IRDemo" of the program.
QString IDFFilePath(const QString& name);
/// Nothing for a file that is missing or damaged.
std::optional<IDFHeader> ReadIDFHeader(const QString& path);
/// The whole sequence; of a huge one, the beginning.
QByteArray ReadIDFFrames(const QString& path);
