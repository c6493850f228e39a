#pragma once

#include <QByteArrayList>

/// A weather station of class 7 with the id 1, as the protocol describes it.
class WeatherStation {
public:
    struct Channel {
        int number;
        QByteArray name;
        QByteArray answer; ///< The sub-status, and behind a good one the type and the value.
    };

    QList<Channel> channels;
    char answersAs = 1; ///< The id in its replies.
    bool speaksVersion2 = false;
    int damages = 0;         ///< So many replies have a wrong checksum.
    int unreadable = 0;      ///< This channel's information gets no answer.
    QList<int> requestSizes; ///< Of the requests for values.
    QByteArrayList refused;

    QByteArray Answer(const QByteArray& bytes)
    {
        m_input += bytes;
        QByteArray replies;
        while (m_input.size() > 6 && m_input.size() >= static_cast<unsigned char>(m_input[6]) + 12) {
            const QByteArray frame = m_input.left(static_cast<unsigned char>(m_input[6]) + 12);
            m_input.remove(0, frame.size());
            const bool isSound = frame.startsWith(QByteArray::fromHex("0110017016f0")) && frame[7] == 2 &&
                                 frame.mid(frame.size() - 3, 2) == Crc(frame.chopped(3));
            if (isSound)
                replies += Obey(frame[8], frame.mid(10, frame.size() - 14));
            else
                refused += frame;
        }
        return replies;
    }

private:
    static QByteArray Crc(const QByteArray& bytes)
    {
        unsigned crc = 0xFFFF;
        for (const char byte : bytes) {
            for (unsigned bit = 0, rest = static_cast<unsigned char>(byte); bit < 8; ++bit, rest >>= 1)
                crc = ((crc ^ rest) & 1) != 0 ? crc >> 1 ^ 0x8408 : crc >> 1;
        }
        return Word(static_cast<int>(crc));
    }

    static QByteArray Word(int number)
    {
        return QByteArray(1, static_cast<char>(number)) + static_cast<char>(number >> 8);
    }

    QByteArray Reply(char command, const QByteArray& payload)
    {
        const int length = static_cast<int>(payload.size()) + 2;
        QByteArray frame = speaksVersion2 ? QByteArray::fromHex("012016f00170") + Word(length)
                                          : QByteArray::fromHex("011016f00170") + static_cast<char>(length);
        frame[4] = answersAs;
        frame += '\2';
        frame += command;
        frame += '\x10' + payload + '\3';
        QByteArray crc = Crc(frame);
        if (damages > 0 && damages--)
            crc[0] = static_cast<char>(crc[0] ^ 1);
        return frame + crc + '\4';
    }

    QByteArray Obey(char command, const QByteArray& question)
    {
        const QByteArray ok(1, 0);
        if (command == 0x20)
            return Reply(command, QByteArray(3, 0));
        if (command == 0x2F)
            return Reply(command, ok + Values(question));
        if (command == 0x2D && question == "\x15")
            return Reply(command, ok + question + Word(static_cast<int>(channels.size())) + '\1');
        if (command == 0x2D && question.startsWith('\x16') && question.endsWith('\0')) {
            QByteArray list = ok + question + static_cast<char>(channels.size());
            for (const Channel& channel : channels)
                list += Word(channel.number);
            return Reply(command, list);
        }
        for (const Channel& channel : channels) {
            if (command == 0x2D && question == '\x30' + Word(channel.number) && channel.number != unreadable)
                return Reply(command, ok + question + channel.name.leftJustified(20, ' ') +
                                          QByteArray("m/s").leftJustified(15, '\0') + "\x10\x16");
        }
        return Reply(command, "\x10");
    }

    QByteArray Values(const QByteArray& question)
    {
        requestSizes += question[0];
        QByteArray values(1, question[0]);
        for (int i = 0; i < question[0]; ++i) {
            const QByteArray number = question.mid(1 + 2 * i, 2);
            for (const Channel& channel : channels) {
                if (Word(channel.number) != number)
                    continue;
                const QByteArray entry = channel.answer.front() == 0
                                             ? channel.answer.left(1) + number + channel.answer.mid(1)
                                             : channel.answer.left(1) + number;
                values += static_cast<char>(entry.size());
                values += entry;
            }
        }
        return values;
    }

    QByteArray m_input;
};
