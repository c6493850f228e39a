#include "common/compression/inflate.h"

#include <array>

#define ZLIB_CONST
#include <zlib.h>

namespace {

constexpr int GzipOrZlibHeader = MAX_WBITS + 32;
constexpr int NoHeader = -MAX_WBITS;
constexpr std::size_t BlockSize = 16384;

std::optional<QByteArray> InflateAs(int format, QByteArrayView packed, qsizetype maxSize)
{
    z_stream stream{};
    if (inflateInit2(&stream, format) != Z_OK)
        return std::nullopt;
    stream.next_in = reinterpret_cast<const Bytef*>(packed.data());
    stream.avail_in = static_cast<uInt>(packed.size());

    QByteArray plain;
    std::array<Bytef, BlockSize> block;
    int result = Z_OK;
    while (result == Z_OK && plain.size() <= maxSize) {
        stream.next_out = block.data();
        stream.avail_out = BlockSize;
        result = inflate(&stream, Z_NO_FLUSH);
        plain.append(QByteArrayView(block.data(), stream.next_out));
    }
    inflateEnd(&stream);
    return result == Z_STREAM_END && plain.size() <= maxSize ? std::optional(plain) : std::nullopt;
}

} // namespace

std::optional<QByteArray> Inflate(QByteArrayView packed, qsizetype maxSize)
{
    const std::optional<QByteArray> plain = InflateAs(GzipOrZlibHeader, packed, maxSize);
    return plain ? plain : InflateAs(NoHeader, packed, maxSize);
}
