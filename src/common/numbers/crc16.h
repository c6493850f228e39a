#pragma once

#include <QByteArrayView>

#include <cstddef>
#include <cstdint>

/// The checksum of no bytes.
inline constexpr std::uint16_t InitialCrc16 = 0xFFFF;

/// CRC-16/MODBUS with its bytes swapped: the high byte is the one that a Modbus RTU frame sends first.
/// "123456789" gives 0x374B. Any thread.
std::uint16_t ComputeCrc16(QByteArrayView data);

/// The same; a null pointer gives 0.
std::uint16_t ComputeCrc16(const void* data, std::size_t size);

/// Goes on over more bytes from the checksum of those before them.
std::uint16_t ContinueCrc16(std::uint16_t crc, QByteArrayView data);
