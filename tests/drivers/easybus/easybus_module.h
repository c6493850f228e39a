#pragma once

#include "support/peers.h"

#include <QByteArrayList>

#include <mutex>
#include <set>
#include <vector>

/// A measuring module with a data logger, as the description of its frames has it. It refuses what it does not know,
/// and ignores frames for other addresses and damaged ones.
class EasybusModule {
public:
    void Serve(Peer& peer)
    {
        m_input.clear();
        peer.Serve([this](const QByteArray& bytes) { return Take(bytes); }, "");
    }

    /// For a line with several modules.
    QByteArray Take(const QByteArray& bytes)
    {
        const std::scoped_lock lock(mutex);
        m_input += bytes;
        QByteArray replies;
        while (m_input.size() >= 3) {
            const int length = ((m_input[1] & 0x0F) / 2 + 1) * 3;
            if (m_input.size() < length)
                break;
            replies += TakeFrame(m_input.first(length));
            m_input.remove(0, length);
        }
        return replies;
    }

    /// The requests with a parameter since the last call, as "227:0000".
    QByteArrayList TakeRequests()
    {
        const std::scoped_lock lock(mutex);
        return std::exchange(m_requests, {});
    }

    static quint8 Check(quint8 first, quint8 second)
    {
        quint8 crc = 0;
        for (const quint8 byte : {first, second}) {
            crc ^= byte;
            for (int bit = 0; bit < 8; ++bit)
                crc = static_cast<quint8>(crc & 0x80 ? crc << 1 ^ 0x07 : crc << 1);
        }
        return crc ^ 0xFF;
    }

    /// `blocks` has two bytes for each block, the first of which travels inverted.
    static QByteArray Frame(const QByteArray& blocks)
    {
        QByteArray frame;
        for (int at = 0; at < blocks.size(); at += 2) {
            const auto first = static_cast<quint8>(~blocks[at]);
            const auto second = static_cast<quint8>(blocks[at + 1]);
            frame.append(char(first)).append(char(second)).append(char(Check(first, second)));
        }
        return frame;
    }

    // Change them while the mutex is held.
    std::mutex mutex;
    char address = 1;
    QByteArray value = QByteArray::fromHex("47D0");
    QByteArray serialNumber = "12345678";
    QByteArray idText = "GMH 3710";
    int type = 1;
    int unit = 1;
    char place = 1;
    int configuration = 0x2000;
    int interval = 60;
    std::vector<quint16> records; ///< The newest first.
    quint32 newest = 0;
    quint32 clock = 0;
    bool isLogging = true;
    std::set<int> silent;
    std::set<int> refused;
    bool isNarrow = false; ///< Knows only short record numbers.
    bool damagesRecords = false;
    bool repeatsCodes = true; ///< In its answers.

private:
    static constexpr char Refusal = 0x50;

    static QByteArray Word(int number) { return QByteArray().append(char(number >> 8)).append(char(number)); }
    static QByteArray DoubleWord(quint32 number) { return Word(int(number >> 16)) + Word(int(number & 0xFFFF)); }

    QByteArray Answer(const QByteArray& data) const
    {
        const int code = std::min<int>(int(data.size() / 2), 3);
        return Frame(QByteArray().append(address).append(char(code << 1)) + data);
    }
    QByteArray Refuse() const { return Frame(QByteArray().append(address).append(Refusal)); }

    QByteArray TakeFrame(const QByteArray& frame)
    {
        QByteArray logical;
        for (int at = 0; at < frame.size(); at += 3) {
            if (Check(quint8(frame[at]), quint8(frame[at + 1])) != quint8(frame[at + 2]))
                return {};
            logical.append(char(~frame[at])).append(frame[at + 1]);
        }
        if (logical[0] != address)
            return {};
        switch (quint8(logical[1]) >> 4) {
        case 0:
            return Answer(value);
        case 12:
            return Answer(QByteArray::fromHex(serialNumber));
        case 15:
            return Serve(quint8(logical[2]), quint8(logical[3]), logical.mid(4));
        default:
            return Refuse();
        }
    }

    QByteArray Serve(int code, int subValue, const QByteArray& data)
    {
        m_requests += QByteArray::number(code) + (data.isEmpty() ? "" : ":" + data.toHex());
        if (silent.contains(code))
            return {};
        if (refused.contains(code))
            return Refuse();
        const auto answer = [&](const QByteArray& result) {
            return Answer(QByteArray().append(repeatsCodes ? char(code) : '\0').append(char(subValue)) + result);
        };
        const quint32 number = data.toHex().toUInt(nullptr, 16);
        const bool isWide = data.size() == 4;
        switch (code) {
        case 32:
        case 160:
            isLogging = isLogging || number == 0x8031;
            return answer(Word(isLogging ? 0x8000 : 0));
        case 199:
            return answer(Word(type));
        case 202:
            return answer(Word(unit));
        case 208:
            return answer(QByteArray().append('\1').append(place));
        case 224:
            return Records(subValue);
        case 225:
            return answer(Word(interval));
        case 226:
            interval = int(number);
            return answer(Word(interval));
        case 227:
            return answer(data);
        case 228:
            return answer(DoubleWord(quint32(records.size())));
        case 229:
            return answer(Word(configuration));
        case 230:
            if (isWide == isNarrow)
                return Refuse();
            m_selected = number;
            return answer(data);
        case 231:
            return answer(DoubleWord(newest));
        case 232:
            return answer(data);
        case 233:
            return answer(DoubleWord(clock));
        case 234:
            clock = number;
            return answer(data);
        case 237:
            return answer(Word(3));
        case 238:
            return answer(data);
        default:
            return code >= 144 && code < 152 ? answer(IdPiece(code - 144)) : Refuse();
        }
    }

    QByteArray IdPiece(int piece) const
    {
        const QByteArray padded = idText.leftJustified(16, '\0');
        return QByteArray().append(padded[2 * piece + 1]).append(padded[2 * piece]);
    }

    QByteArray Records(int count) const
    {
        QByteArray blocks = QByteArray().append(address).append('\6') + QByteArray::fromHex("E0000000");
        for (int record = 0; record < count; ++record) {
            if (m_selected < quint32(record) || m_selected - record >= records.size())
                return Refuse();
            blocks += Word(records[m_selected - record]);
        }
        QByteArray frame = Frame(blocks);
        if (damagesRecords)
            frame[frame.size() - 2] = char(frame[frame.size() - 2] ^ 1);
        return frame;
    }

    QByteArray m_input;
    QByteArrayList m_requests;
    quint32 m_selected = 0;
};
