#pragma once

#include <QByteArray>

#include <cstdint>
#include <vector>

/// A unit as its protocol describes it: it answers "O" with its report and "I" with its name, and nothing else.
struct ToPassUnit {
    struct Channel {
        QByteArray name;
        QByteArray unit;
        QByteArray value;
    };
    struct SubDevice {
        QByteArray name;
        std::vector<Channel> channels;
    };

    std::vector<SubDevice> subDevices;
    QByteArray lineEnd = "\n";
    std::uint16_t checksumError = 0;

    QByteArray Report() const
    {
        QByteArray text = "TPS\n1," + QByteArray::number(qsizetype(subDevices.size())) + lineEnd;
        for (const SubDevice& subDevice : subDevices) {
            text += subDevice.name + lineEnd + QByteArray::number(qsizetype(subDevice.channels.size())) + ",1.5,2.5";
            text += lineEnd;
            for (const Channel& channel : subDevice.channels)
                text += channel.name + lineEnd + channel.unit + lineEnd + channel.value + lineEnd;
        }
        text += QByteArray("\x01") + "END\n";
        return text + "\x01" + "CRC:" + QByteArray::number(Checksum(text) ^ checksumError, 16).rightJustified(4, '0');
    }

    QByteArray Answer(const QByteArray& request) const
    {
        if (request == "O\n")
            return Report();
        return request == "I\n" ? "Unit 7\n" : "";
    }

    /// Bit by bit, sent low byte first.
    static std::uint16_t Checksum(const QByteArray& text)
    {
        unsigned crc = 0xFFFF;
        for (const char c : text) {
            crc ^= static_cast<unsigned char>(c);
            for (int bit = 0; bit < 8; ++bit)
                crc = crc & 1 ? crc >> 1 ^ 0xA001 : crc >> 1;
        }
        return static_cast<std::uint16_t>(crc << 8 | crc >> 8);
    }
};
