#include "drivers/ir_demo/idf_file.h"

#include "common/binary_io.h"
#include "common/files/files.h"
#include "common/files/paths.h"
#include "common/numbers/crc16.h"
#include "common/system/program_folders.h"
#include "engine/thermal/thermo_view_settings.h"

namespace {

/// Five numbers and the checksum.
constexpr int ShortestHeader = 22;
constexpr int LongestHeader = 1 << 16;
constexpr std::int64_t LongestReplay = std::int64_t{1} << 30;

bool IsImageSize(const IDFHeader& header)
{
    ThermoViewSettings image;
    image.width = header.width;
    image.height = header.height;
    image.bytesPerPixel = sizeof(float);
    return image.FrameSize() > 0;
}

} // namespace

QString IDFFilePath(const QString& name)
{
    return JoinPath(JoinPath(GetProgramFolders().program, "IRDemo"), name);
}

std::optional<IDFHeader> ReadIDFHeader(const QString& path)
{
    File file = OpenFileShared(path, OpenMode::Read);
    const QByteArray start = file.Read(sizeof(std::int32_t));
    const int length = start.size() == sizeof(std::int32_t) ? LoadLe<std::int32_t>(start.data()) : 0;
    if (length < ShortestHeader || length > LongestHeader || !file.Seek(0))
        return std::nullopt;
    const QByteArray bytes = file.Read(length);
    const qsizetype checked = length - qsizetype{sizeof(std::uint16_t)};
    if (bytes.size() != length || LoadLe<std::uint16_t>(&bytes.data()[checked]) != ComputeCrc16(bytes.first(checked)))
        return std::nullopt;

    ByteReader reader(bytes);
    IDFHeader header;
    for (int* field : {&header.headerLength, &header.width, &header.height, &header.scaleMin, &header.scaleMax})
        *field = reader.Get<std::int32_t>();
    return IsImageSize(header) ? std::optional(header) : std::nullopt;
}

QByteArray ReadIDFFrames(const QString& path)
{
    File file = OpenFileShared(path, OpenMode::Read);
    return file ? file.Read(std::min(file.Size(), LongestReplay)) : QByteArray();
}
