#pragma once

#include "support/peers.h"

#include <QStringList>

#include <cstring>
#include <functional>
#include <map>
#include <mutex>

/// A PWX700 as its protocol describes it, with the placeholder key. It refuses what it does not know.
class PWXLogger {
public:
    struct Row {
        double time; ///< In UTC.
        QList<double> values;
    };
    struct Channel {
        QByteArray id;
        QByteArray name;
        double value = 0;
    };
    struct Device {
        QByteArray id;
        QList<Channel> channels;
        QList<Row> rows;
    };

    QList<Device> devices;
    QByteArray unit = "\xC2\xB0"
                      "C";
    QByteArray password = "s3cr3t";
    bool damagesValues = false;
    bool holdsValues = false; ///< The next reply to a poll comes with the one after it.
    bool silentDownloads = false;
    std::function<void()> duringDownload = [] {};
    int refusedDownloads = 0;  ///< So many fail first.
    int goodDownloads = 1000;  ///< After so many it refuses.
    QByteArrayList askedRange; ///< Of the last download.
    int downloads = 0;
    int keepAlives = 0;
    QByteArrayList unknown;
    std::recursive_mutex mutex;

    void Serve(TcpPeer& peer)
    {
        peer.Serve(
            [this](const QByteArray& bytes) {
                const std::scoped_lock lock(mutex);
                m_input += bytes;
                return TakeRequests();
            },
            "");
    }

    static QByteArray MakeText(const QByteArray& text)
    {
        const QByteArray payload = Scramble(text).toHex().toUpper();
        const QByteArray header =
            "pwx" + QByteArray::number(payload.size(), 16) + ';' + QByteArray::number(Crc(payload), 16);
        return header.leftJustified(16, ' ') + payload;
    }

private:
    static QByteArray Scramble(QByteArray text)
    {
        for (char& character : text)
            character = static_cast<char>(character ^ '0');
        return text;
    }

    static int Crc(const QByteArray& bytes)
    {
        unsigned crc = 0xFFFF;
        for (const char byte : bytes) {
            crc ^= static_cast<unsigned char>(byte);
            for (int bit = 0; bit < 8; ++bit)
                crc = (crc & 1) != 0 ? (crc >> 1) ^ 0xA001 : crc >> 1;
        }
        return static_cast<int>((crc & 0xFF) << 8 | crc >> 8);
    }

    static QByteArray Bytes(double value)
    {
        QByteArray bytes(sizeof value, 0);
        std::memcpy(bytes.data(), &value, sizeof value);
        return bytes;
    }

    QByteArray TakeRequests()
    {
        constexpr int HeaderSize = 12;
        QByteArray reply;
        while (m_input.size() >= 11) {
            if (m_input[7] == 0x64) {
                ++keepAlives;
                m_input.remove(0, 11);
                reply += QByteArray::fromHex("0001000000050064020000") + "ok";
                continue;
            }
            if (m_input.size() < HeaderSize)
                break;
            const int length = static_cast<unsigned char>(m_input[10]) * 256 + static_cast<unsigned char>(m_input[11]);
            if (m_input.size() < HeaderSize + length)
                break;
            const QByteArray text = Scramble(QByteArray::fromHex(m_input.mid(HeaderSize, length - 1)));
            const QByteArrayList lines = text.split('\n');
            const int listLength = lines.value(2) == "GD" ? lines.value(3).toInt() : 0;
            if (m_input.size() < HeaderSize + length + listLength)
                break;
            const QByteArray list = m_input.mid(HeaderSize + length, listLength);
            m_input.remove(0, HeaderSize + length + listLength);
            reply += Answer(lines, list);
        }
        return reply;
    }

    QByteArray Answer(const QByteArrayList& lines, const QByteArray& list)
    {
        if (lines.size() < 3 || lines[0] != "admin" || lines[1] != password)
            return MakeText("pwderr");
        const QByteArray& command = lines[2];
        if (command == "TESTLOGIN")
            return MakeText("ok");
        if (command == "INFO")
            return MakeText(Layout());
        if (command == "GD")
            return Values(list.split('\n'));
        if (command == "DOWNLOAD" && lines.size() == 5)
            return Download(lines[3], lines[4].split(','));
        unknown += command;
        return {};
    }

    QByteArray Layout() const
    {
        QByteArray text = "\1INFO\nPWX700\nSN-4711\n\1DEVICES\n" + QByteArray::number(devices.size()) + '\n';
        for (const Device& device : devices) {
            text +=
                QByteArray::number(device.channels.size()) + ",3,4,1.5\n" + device.id + "\nDevice " + device.id + '\n';
            for (const Channel& channel : device.channels)
                text += "ff,2\n" + channel.id + '\n' + channel.name + "\n\nthird\n" + unit + '\n';
        }
        return text;
    }

    QByteArray Values(const QByteArrayList& ids)
    {
        QByteArray data;
        for (const QByteArray& id : ids) {
            for (const Device& device : devices) {
                for (const Channel& channel : device.channels) {
                    if (channel.id == id)
                        data += Bytes(channel.value);
                }
            }
        }
        const int crc = Crc(data) ^ (damagesValues ? 1 : 0);
        const QByteArray reply = "gd" + QByteArray::number(crc, 16).rightJustified(4, '0') + data;
        if (std::exchange(holdsValues, false)) {
            m_held = reply;
            return {};
        }
        return reply + std::exchange(m_held, {});
    }

    QByteArray Download(const QByteArray& id, const QByteArrayList& range)
    {
        ++downloads;
        askedRange = range;
        duringDownload();
        if (silentDownloads)
            return {};
        if ((refusedDownloads > 0 && refusedDownloads--) || goodDownloads-- <= 0)
            return MakeText("error");
        for (const Device& device : devices) {
            if (device.id != id)
                continue;
            QByteArray data;
            int count = 0;
            for (const Row& row : device.rows) {
                if (row.time < range[0].toDouble() || row.time > range[1].toDouble())
                    continue;
                ++count;
                data += Bytes(row.time);
                for (const double value : row.values)
                    data += Bytes(value);
            }
            QByteArrayList lines{"DOWNLOAD", "", "", QByteArray::number(count),
                                 QByteArray::number(device.channels.size())};
            for (const Channel& channel : device.channels)
                lines += channel.name;
            return MakeText(lines.join('\n')) + data;
        }
        return {};
    }

    QByteArray m_input;
    QByteArray m_held;
};
