#pragma once

#include "support/peers.h"

#include <atomic>

/// A memory-card reader on COM1. It answers "V", "S" and "R", and refuses all else.
class SimulatedCardReader {
public:
    explicit SimulatedCardReader(const QByteArray& card) : m_card(card)
    {
        m_peer.Serve([this](const QByteArray& bytes) { return Take(bytes); }, {});
    }
    ~SimulatedCardReader() { m_peer.StopServing(); }

    /// Frames with bytes of the card from here on get a wrong checksum.
    std::atomic<int> damagedFrom = INT_MAX;
    std::atomic<int> naks = 0;
    std::atomic<int> aborts = 0;

private:
    static QByteArray Frame(const QByteArray& payload, int error = 0)
    {
        QByteArray frame = "\x02";
        for (const char byte : payload)
            frame += QByteArray(QByteArray("\x02\x03\x04\x05\x06\x10\x15\x16\x18").contains(byte), '\x10') + byte;
        frame += '\x03';
        for (const char byte : frame)
            error -= byte;
        return frame + static_cast<char>(error);
    }

    QByteArray Take(const QByteArray& bytes)
    {
        QByteArray reply;
        for (const char byte : bytes) {
            if (!m_frame.isEmpty() || byte == '\x02')
                reply += TakeInFrame(byte);
            else if (byte == '\x06' && !m_waiting.isEmpty())
                reply += m_waiting.takeFirst();
            else
                naks += byte == '\x15', aborts += byte == '\x16';
        }
        return reply;
    }

    QByteArray TakeInFrame(char byte)
    {
        m_frame += byte;
        if (m_ended) {
            const bool isRight = m_frame == Frame(m_payload) && Prepare(m_payload);
            m_frame = m_payload = {};
            m_ended = false;
            return isRight ? QByteArray('\x06' + m_waiting.takeFirst()) : "\x15";
        }
        const bool isEscaped = std::exchange(m_escapes, !m_escapes && byte == '\x10');
        m_ended = !isEscaped && byte == '\x03';
        if (isEscaped || (byte != '\x02' && byte != '\x03' && byte != '\x10'))
            m_payload += byte;
        return {};
    }

    bool Prepare(const QByteArray& request)
    {
        m_waiting.clear();
        const auto number = [&](int at) {
            return quint8(request[at]) | quint8(request[at + 1]) << 8 | quint8(request[at + 2]) << 16;
        };
        if (request == "V")
            m_waiting += Frame("Reader 1.0");
        if (request == "S")
            m_waiting += Frame(QByteArray(1, '\x80') + char(m_card.size() >> 10) + char(m_card.size() >> 18));
        if (request.size() == 7 && request[0] == 'R') {
            for (int at = number(1), end = at + number(4); at < end; at += 256)
                m_waiting += Frame(m_card.mid(at, std::min(256, end - at)), at >= damagedFrom);
        }
        return !m_waiting.isEmpty();
    }

    const QByteArray m_card;
    QByteArray m_frame;
    QByteArray m_payload;
    bool m_escapes = false;
    bool m_ended = false;
    QByteArrayList m_waiting; ///< Each is sent when the one before has been acknowledged.
    PtyPeer m_peer{1};
};
