#pragma once

#include "support/peers.h"

#include <atomic>
#include <cstring>

/// A measuring station: it asks for a login on every connection, and answers text commands and the binary frames of its
/// memory, which holds two blocks of two scans, one a minute.
class Watch32Simulator {
public:
    Watch32Simulator()
    {
        peer.greeting = "User:\x03";
        Serve();
    }
    ~Watch32Simulator() { peer.StopServing(); }

    /// Again after the peer was away.
    void Serve()
    {
        peer.Serve([this](const QByteArray& request) { return Answer(request); }, "");
    }

    TcpPeer peer;
    QByteArray password = "58846519";
    QByteArray values;
    QByteArray cellarUnit = "\xB0"
                            "C";
    std::int32_t firstScan = 0;
    std::atomic<std::int32_t> requestedStart = 0;
    std::atomic<std::int32_t> requestedEnd = 0;
    int damagedBlock = -1;

private:
    QByteArray Configuration() const
    {
        return "[ALLGEMEIN]\r\nSerial=W-77\r\n[KANAELE]\r\n1|T|1;Cellar;" + cellarUnit +
               "\r\n1|T|10;Attic;\xB0"
               "C\r\n"
               "1|DZ|2;Rain;mm\r\n2|T|1;Yard;\xB0"
               "C\r\n2|H|3;Yard;keine Einheit\r\n\x03";
    }

    static QByteArray Number(std::int64_t value, int size)
    {
        return QByteArray(reinterpret_cast<const char*>(&value), size);
    }

    /// CRC-16/MCRF4XX by its polynomial, on reversed bits.
    static QByteArray Crc(const QByteArray& bytes)
    {
        std::uint16_t crc = 0xFFFF;
        for (const char byte : bytes) {
            for (int bit = 0; bit < 8; ++bit) {
                const bool carry = (crc ^ static_cast<unsigned char>(byte) >> bit) & 1;
                crc = static_cast<std::uint16_t>(crc >> 1 ^ (carry ? 0x8408 : 0));
            }
        }
        return Number(crc, 2);
    }

    static QByteArray Frame(const QByteArray& payload)
    {
        QByteArray frame = QByteArray::fromHex("0110") + QByteArray::fromHex("16f00000");
        frame += static_cast<char>(payload.size() + 2);
        frame += QByteArray::fromHex("022410") + payload + '\x03';
        return frame + Crc(frame) + '\x04';
    }

    QByteArray Answer(const QByteArray& request)
    {
        if (request == "zelk\n")
            return "Psw:\x03";
        if (request == password + '\n')
            return "Befehl:\x03";
        if (!request.startsWith(1) && request.size() > 2)
            return "Psw?\x03";
        if (request == "I\n")
            return Configuration();
        if (request == "D\n")
            return values + '\x03';
        if (request.size() < 14 || request.mid(7, 3) != QByteArray::fromHex("022410") ||
            Crc(request.chopped(3)) != request.right(3).first(2))
            return {};
        const QByteArray payload = request.sliced(10, request.size() - 14);
        if (payload.size() == 10 && payload[0] == 0x10) {
            std::int32_t start = 0;
            std::memcpy(&start, payload.constData() + 1, sizeof start);
            requestedStart = start;
            std::memcpy(&start, payload.constData() + 5, sizeof start);
            requestedEnd = start;
            m_block = 0;
            return Frame(QByteArray(2, 0) + Number(2, 4) + Number(0, 4));
        }
        if (payload != QByteArray::fromHex("2001"))
            return {};
        QByteArray reply = Frame(Block(m_block));
        if (m_block++ == damagedBlock)
            reply[40] = static_cast<char>(reply[40] ^ 1);
        return reply;
    }

    QByteArray Block(int block) const
    {
        const float temperature = 21.5F;
        const QByteArray cellar =
            QByteArray(2, 0) + Number(100, 2) + '\x16' + QByteArray(reinterpret_cast<const char*>(&temperature), 4);
        const QByteArray probe = QByteArray(1, 0) + '\x00' + Number(40105, 2);
        const QByteArray invalidProbe = QByteArray(1, 0) + '\x01' + Number(40105, 2);
        const QByteArray records =
            block == 0 ? '\x02' + cellar + invalidProbe + '\x02' + cellar + probe + '\x13' + Number(-7, 2)
                       : '\x02' + cellar + probe + '\x18' + '\x01' + cellar;
        const std::int32_t start = firstScan + block * 120;
        return QByteArray(3, 0) + char(block == 1) + Number(block, 4) + Number(start, 4) + Number(start + 60, 4) +
               Number(60, 4) + Number(2, 2) + records;
    }

    int m_block = 0;
};
