#pragma once

#include "support/peers.h"

#include <cstring>
#include <mutex>

/// An RMS logger, as its protocol describes it. It refuses what it does not know.
class RMSLogger {
public:
    struct Record {
        quint32 start; ///< In UTC.
        quint16 interval;
        char kind = 5;
        QList<float> values = {};
    };

    quint32 serialNumber = 61234567;
    QList<quint8> codes = {1, 2};
    QList<float> values = {45.5, 21.25};
    QList<Record> memory;
    bool hangsUpOnStart = false;
    quint32 askedEnd = 0;
    int unknown = 0;
    std::mutex mutex;

    void Serve(TcpPeer& peer)
    {
        peer.Serve(
            [this, &peer](const QByteArray& bytes) {
                const std::scoped_lock lock(mutex);
                m_input += bytes;
                QByteArray replies;
                while (m_input.size() >= 6 && m_input.size() >= 6 + m_input[5]) {
                    const QByteArray request = m_input.first(6 + m_input[5]);
                    m_input.remove(0, request.size());
                    replies += Answer(request.toHex(), request);
                }
                if (hangsUpOnStart && replies.isEmpty())
                    peer.Disconnect();
                return replies;
            },
            "");
    }

private:
    template <class T>
    static QByteArray Bytes(T value)
    {
        QByteArray bytes(sizeof value, 0);
        std::memcpy(bytes.data(), &value, sizeof value);
        return bytes;
    }

    static QByteArray Frame(const QByteArray& data)
    {
        return QByteArray::fromHex("0001000000ff0064") + Bytes(quint16(data.size())) + '\0' + data;
    }

    QByteArray Answer(const QByteArray& hex, const QByteArray& request)
    {
        if (hex == "0001000000050064000001") {
            QByteArray data = '\1' + Bytes(serialNumber) + QByteArray(5, 0) + Bytes(quint32(77)) + '\0';
            for (int channel = 0; channel < codes.size(); ++channel)
                data += char(codes[channel]) + QByteArray(1, 0) + Bytes(values[channel]);
            return Frame(data);
        }
        if (hex.startsWith("00010000000e0064000905010000") && request.size() == 20) {
            std::memcpy(&askedEnd, request.data() + 16, sizeof askedEnd);
            m_next = 0;
            return hangsUpOnStart ? QByteArray() : QByteArray(12, 'x');
        }
        if (hex == "000100000006006400010502") {
            const Record record = memory.value(m_next++, {0, 0});
            QByteArray data(1, m_next < memory.size());
            data += record.kind + Bytes(record.start) + Bytes(record.interval) + QByteArray(2, 0);
            for (const float value : record.values)
                data += Bytes(value);
            return Frame(data);
        }
        ++unknown;
        return {};
    }

    QByteArray m_input;
    qsizetype m_next = 0;
};
