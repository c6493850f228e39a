#include "common/numbers/crc16.h"

#include <array>

namespace {

constexpr unsigned ReflectedPolynomial = 0xA001;
constexpr int BytesPerStep = 8;

using Table = std::array<std::uint16_t, 256>;

/// Table k holds the remainder of each byte followed by k zero bytes, so the look-ups of a step are independent.
constexpr std::array<Table, BytesPerStep> MakeTables()
{
    std::array<Table, BytesPerStep> tables{};
    for (unsigned byte = 0; byte < tables[0].size(); ++byte) {
        unsigned remainder = byte;
        for (Table& table : tables) {
            for (int bit = 0; bit < 8; ++bit)
                remainder = remainder >> 1 ^ (remainder & 1 ? ReflectedPolynomial : 0);
            table[byte] = static_cast<std::uint16_t>(remainder);
        }
    }
    return tables;
}

constexpr auto Tables = MakeTables();

constexpr std::uint16_t SwapBytes(unsigned word)
{
    return static_cast<std::uint16_t>(word << 8 | word >> 8);
}

} // namespace

std::uint16_t ContinueCrc16(std::uint16_t crc, QByteArrayView data)
{
    unsigned state = SwapBytes(crc);
    const auto* byte = reinterpret_cast<const std::uint8_t*>(data.data());
    const auto* const end = byte + data.size();
    for (; end - byte >= BytesPerStep; byte += BytesPerStep) {
        const unsigned tail = Tables[5][byte[2]] ^ Tables[4][byte[3]] ^ Tables[3][byte[4]] ^ Tables[2][byte[5]] ^
                              Tables[1][byte[6]] ^ Tables[0][byte[7]];
        state = Tables[7][byte[0] ^ (state & 0xFF)] ^ Tables[6][byte[1] ^ state >> 8] ^ tail;
    }
    for (; byte != end; ++byte)
        state = state >> 8 ^ Tables[0][*byte ^ (state & 0xFF)];
    return SwapBytes(state);
}

std::uint16_t ComputeCrc16(QByteArrayView data)
{
    return ContinueCrc16(InitialCrc16, data);
}

std::uint16_t ComputeCrc16(const void* data, std::size_t size)
{
    return data ? ComputeCrc16(QByteArrayView(static_cast<const char*>(data), static_cast<qsizetype>(size))) : 0;
}
