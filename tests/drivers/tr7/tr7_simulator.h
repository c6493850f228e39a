#pragma once

#include "support/peers.h"

#include <array>
#include <atomic>
#include <cstring>
#include <functional>
#include <map>
#include <mutex>
#include <vector>

/// A logger with a name for each of its two channels. It answers one request on each connection, and none whose
/// address, length or sum is wrong. At any time its channels show what `measure` says.
class TR7Simulator {
public:
    TR7Simulator()
    {
        peer.Serve([this](const QByteArray& frame) { return Answer(frame); }, "");
    }
    ~TR7Simulator() { peer.StopServing(); }

    TcpPeer peer;
    std::mutex mutex;
    QByteArray serial = QByteArray::fromHex("01000005");
    QByteArray kinds = QByteArray("\x0D\xD0", 2);
    std::array<QByteArray, 2> names{"Cold", "Damp"};
    std::function<std::pair<int, int>(double)> measure = [](double) { return std::pair(1100, 0xEEEE); };
    std::function<double()> clock; ///< In standard time.
    int battery = 360;
    int interval = 1;
    double recordingStart = 0;
    bool emptyBlocks = false;
    std::map<char, int> mute;    ///< Requests that get no answer any more, by command.
    std::map<char, int> refused; ///< The same, for a refusal.
    QByteArray commands;

    QByteArray Answer(const QByteArray& frame)
    {
        const std::scoped_lock lock(mutex);
        const QByteArray payload = frame.mid(6, frame.size() - 8);
        int sum = 0;
        for (const char byte : payload)
            sum += static_cast<unsigned char>(byte);
        const QByteArray address = Reversed(serial);
        if (frame.size() < 13 || !frame.startsWith(address) || frame.right(2) != Word(sum) ||
            frame.mid(4, 2) != Word(int(payload.size()) + 2))
            return {};
        const char command = payload[1];
        commands += command;
        if (Spend(mute, command))
            return {};
        return Spend(refused, command) ? Reply(command, QByteArray(4, 0), 0x15) : Obey(command, payload.mid(5));
    }

private:
    static QByteArray Reversed(QByteArray bytes)
    {
        std::ranges::reverse(bytes);
        return bytes;
    }

    static QByteArray Word(int word) { return QByteArray(1, char(word)) + char(word >> 8); }

    static QByteArray Reply(char command, const QByteArray& data, char state = 6)
    {
        return QByteArray("\x01") + command + state + Word(int(data.size())) + data;
    }

    static bool Spend(std::map<char, int>& uses, char command)
    {
        const auto use = uses.find(command);
        return use != uses.end() && use->second-- > 0;
    }

    QByteArray Obey(char command, const QByteArray& data)
    {
        switch (command) {
        case '3': {
            const auto [first, second] = measure(clock());
            return Reply(command, Word(first) + Word(second));
        }
        case '9':
            return Reply(command, Word(battery) + Word(0));
        case '5':
            return Reply(command, QByteArray(4, 0)) + Word(7);
        case '2':
            return Reply(command, QByteArray(4, 0));
        case '=': {
            std::int64_t start = 0;
            std::memcpy(&start, data.constData() + 19, sizeof start);
            interval = static_cast<unsigned char>(data[0]) | static_cast<unsigned char>(data[1]) << 8;
            recordingStart = double(start);
            return data.size() == 64 && data[18] == char(0xF0) ? Reply(command, QByteArray(4, 0)) : QByteArray();
        }
        case 'i':
            return Reply(command, Information());
        case '@':
            return Reply(command,
                         StartDownload(static_cast<unsigned char>(data[0]) | static_cast<unsigned char>(data[1]) << 8));
        case 'A': {
            const QByteArray block = emptyBlocks ? QByteArray() : m_unsent.left(100);
            m_unsent.remove(0, block.size());
            return Reply(command, block);
        }
        default:
            return {};
        }
    }

    QByteArray Information() const
    {
        QByteArray data(360, 0);
        data.replace(0, 2, Word(interval));
        data.replace(2, 4, Reversed(serial));
        data.replace(32, 2, kinds);
        data[43] = recordingStart != 0;
        data.replace(224, names[0].size(), names[0]);
        data.replace(240, names[1].size(), names[1]);
        return data;
    }

    QByteArray StartDownload(int wantedBytes)
    {
        const int stored = int((clock() - recordingStart) / interval);
        const int count = wantedBytes == 0 ? stored : std::min(stored, wantedBytes / 4);
        const double first = recordingStart + (stored - count) * interval;
        m_unsent.clear();
        for (int record = 0; record < count; ++record) {
            const auto [one, two] = measure(first + record * interval);
            m_unsent += Word(one) + Word(two);
        }
        QByteArray head(60, 0);
        head.replace(0, 2, Word(interval));
        const auto seconds = std::int64_t(first);
        std::memcpy(head.data() + 19, &seconds, sizeof seconds);
        head.replace(58, 2, Word(int(m_unsent.size())));
        return head;
    }

    QByteArray m_unsent;
};
