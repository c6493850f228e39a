#include "common/compression/lzo_buffer.h"

#include "common/binary_io.h"
#include "common/log/guarded.h"

#include <lzo/lzo1x.h>

#include <cstdint>
#include <limits>
#include <memory>

namespace {

constexpr qsizetype HeaderSize = sizeof(std::uint64_t);
/// No stream grows more than this, so a header that claims more is refused before memory is taken for it.
constexpr std::uint64_t MaxExpansion = 256;

bool IsLibraryReady()
{
    static const bool ready = lzo_init() == LZO_E_OK;
    return ready;
}

const unsigned char* Input(QByteArrayView bytes)
{
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

unsigned char* Output(QByteArray& bytes)
{
    return reinterpret_cast<unsigned char*>(bytes.data());
}

std::optional<QByteArray> Compress(QByteArrayView source)
{
    if (!IsLibraryReady())
        return std::nullopt;

    const qsizetype worstCase = source.size() + source.size() / 16 + 100;
    QByteArray packed(HeaderSize + worstCase, Qt::Uninitialized);
    StoreLe<std::uint64_t>(packed.data(), source.size());
    const auto workMemory = std::make_unique_for_overwrite<char[]>(LZO1X_1_MEM_COMPRESS);
    lzo_uint size = 0;
    if (lzo1x_1_compress(Input(source), source.size(), Output(packed) + HeaderSize, &size, workMemory.get()) !=
        LZO_E_OK)
        return std::nullopt;
    packed.truncate(HeaderSize + static_cast<qsizetype>(size));
    return packed;
}

std::optional<QByteArray> Uncompress(QByteArrayView source)
{
    if (source.size() <= HeaderSize || !IsLibraryReady())
        return std::nullopt;
    const auto length = LoadLe<std::uint64_t>(source.data());
    const QByteArrayView stream = source.sliced(HeaderSize);
    if (length > std::numeric_limits<std::uint32_t>::max() || length > MaxExpansion * stream.size())
        return std::nullopt;

    QByteArray plain(static_cast<qsizetype>(length), Qt::Uninitialized);
    lzo_uint size = length;
    if (lzo1x_decompress_safe(Input(stream), stream.size(), Output(plain), &size, nullptr) != LZO_E_OK ||
        size != length)
        return std::nullopt;
    return plain;
}

} // namespace

std::optional<QByteArray> CompressBuffer(QByteArrayView source)
{
    return Guarded("CompressBuffer", [source] { return Compress(source); });
}

std::optional<QByteArray> UncompressBuffer(QByteArrayView source)
{
    return Guarded("UncompressBuffer", [source] { return Uncompress(source); });
}
