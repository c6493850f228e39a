#pragma once

#include <QByteArray>

#include <cstdint>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

// A strict reader of data files and their indexes, written from the description of the format. It must share no code
// with the program, so that a fault there cannot hide itself.

struct DecoderLayout {
    int channels = 0; ///< stored ones
    int timeKind = 3; ///< "IndexType:"
    bool crc = true;
    bool changedValues = false;
};

struct DecodedValue {
    int status = 0;
    float value = 0;

    bool operator==(const DecodedValue&) const = default;
};

struct DecodedBlock {
    double time = 0;
    int flags = 0;
    std::vector<std::optional<DecodedValue>> values; ///< none where a changed-value block lacks the channel
    qsizetype position = 0;
};

struct DecodedFile {
    std::vector<DecodedBlock> blocks; ///< up to the first fault
    std::string fault;                ///< empty when every byte is accounted for
};

class DataFileDecoder {
public:
    explicit DataFileDecoder(DecoderLayout layout) : m_layout(layout), m_timeSize(layout.timeKind >= 3 ? 9 : 4) {}

    /// CRC-16/MODBUS bit by bit, high byte first.
    static QByteArray Crc(const QByteArray& bytes)
    {
        unsigned crc = 0xFFFF;
        for (const char byte : bytes) {
            crc ^= static_cast<unsigned char>(byte);
            for (int bit = 0; bit < 8; ++bit)
                crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
        }
        return QByteArray(1, static_cast<char>(crc >> 8)) + static_cast<char>(crc & 0xFF);
    }

    DecodedFile Decode(const QByteArray& data) const
    {
        DecodedFile file;
        for (qsizetype at = 0; at < data.size();) {
            DecodedBlock block;
            if (const char* fault = DecodeBlock(data, at, block)) {
                file.fault = std::string(fault) + " in block " + std::to_string(file.blocks.size());
                break;
            }
            file.blocks.push_back(std::move(block));
        }
        return file;
    }

    /// What the index file of these data must hold.
    QByteArray ExpectedIndex(const QByteArray& data) const
    {
        QByteArray index;
        for (const DecodedBlock& block : Decode(data).blocks) {
            QByteArray entry = data.mid(block.position, m_timeSize) + '\0';
            for (int shift = 0; shift < 64; shift += 8)
                entry += static_cast<char>(block.position >> shift);
            index += entry + Crc(entry);
        }
        return index;
    }

private:
    /// Zeros past the end.
    template <typename T>
    static T Take(const QByteArray& data, qsizetype& at)
    {
        T value{};
        if (at + qsizetype{sizeof value} <= data.size())
            std::memcpy(&value, data.constData() + at, sizeof value);
        at += sizeof value;
        return value;
    }

    const char* DecodeBlock(const QByteArray& data, qsizetype& at, DecodedBlock& block) const
    {
        block.position = at;
        if (m_timeSize == 9) {
            block.time = Take<double>(data, at);
            block.flags = Take<std::uint8_t>(data, at);
        } else {
            const auto word = Take<std::uint32_t>(data, at);
            block.time = word & 0x7FFFFFFF;
            block.flags = static_cast<int>(word >> 31);
        }
        std::vector<bool> present(m_layout.channels, !m_layout.changedValues);
        if (const char* fault = m_layout.changedValues ? DecodePresence(data, at, present) : nullptr)
            return fault;
        for (const bool isPresent : present) {
            block.values.emplace_back();
            if (isPresent)
                block.values.back() = DecodedValue{Take<std::uint8_t>(data, at), Take<float>(data, at)};
        }
        const bool hasCrc = m_layout.crc || m_layout.changedValues;
        at += hasCrc ? 2 : 0;
        if (at > data.size())
            return "torn end";
        return !hasCrc || data.mid(at - 2, 2) == Crc(data.mid(block.position, at - 2 - block.position)) ? nullptr
                                                                                                        : "wrong CRC";
    }

    const char* DecodePresence(const QByteArray& data, qsizetype& at, std::vector<bool>& present) const
    {
        if (Take<std::uint8_t>(data, at) != 0)
            return "reserved byte not 0";
        const int count = Take<std::uint16_t>(data, at);
        if (count != 0 && count != m_layout.channels)
            return "wrong channel count";
        bool any = false;
        for (int first = 0; first < count; first += 8) {
            const unsigned bits = Take<std::uint8_t>(data, at);
            if (count - first < 8 && bits >> (count - first) != 0)
                return "bit of no channel";
            for (int bit = 0; bit < 8 && first + bit < count; ++bit)
                present[first + bit] = bits >> bit & 1;
            any |= bits != 0;
        }
        return count == 0 || any ? nullptr : "count without channels";
    }

    DecoderLayout m_layout;
    int m_timeSize;
};
