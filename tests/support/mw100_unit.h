#pragma once

#include "common/time/clock.h"
#include "engine/devices/connection/wired_devices.h"
#include "platform/io/fixed_ports.h"
#include "support/peers.h"

#include <QDateTime>
#include <QMap>

#include <array>
#include <cmath>
#include <mutex>

/// A data acquisition unit MW100 that measures by the program's clock. What it does not know it refuses. Slot 0 has ten
/// universal inputs of which the third is switched off, slot 1 four fast ones, slot 2 relays, slot 3 analog outputs.
/// Records are numbered from 1, and a channel's value is the number of its record, but the second channel overflows.
class MW100Unit {
public:
    static constexpr int Inputs = 14;
    static constexpr int SkippedChannel = 3;
    static constexpr int OverflowingChannel = 2;
    static constexpr int MathChannels = 60;
    static constexpr int UsedMathChannels = 2;

    MW100Unit()
    {
        peer.greeting = "E0\r\n";
        Serve();
    }

    void Serve()
    {
        peer.Serve([this](const QByteArray& request) {
            const std::scoped_lock lock(mutex);
            return interfere ? interfere(request.trimmed()) : Answer(request.trimmed());
        });
    }

    /// All since the last call that changed something or was refused.
    QByteArrayList TakeCommands()
    {
        const std::scoped_lock lock(mutex);
        return std::exchange(m_commands, {});
    }

    /// As after it was switched off and on.
    void Restart()
    {
        const std::scoped_lock lock(mutex);
        m_acquiresSince.reset();
        recording = computing = false;
    }

    QByteArray Answer(const QByteArray& request)
    {
        const QByteArray command = QByteArray(request).replace(" ", "");
        if (command.startsWith("FF1,"))
            return Range(command.mid(4).toInt());
        if (command.startsWith("FF0,"))
            return Stored(command.mid(4).split(','));
        if (command.startsWith("FD1,01,"))
            return Latest(command.mid(7));
        if (command.startsWith("FE1,"))
            return Listed(ChannelLines(command.split(',').value(1), command.split(',').value(2)));
        if (command.startsWith("FE0,001,"))
            return Listed(setup);
        if (command == "_C")
            return features.join("\r\n") + "\r\nEND\r\n";
        if (command == "CF0")
            return Listed(modules);
        if (command == "*I")
            return "MAKER,MW100,S5E701234,R3.01\r\n";
        if (command == "IS0")
            return Listed({"000.000.000.000." + QByteArray::number((recording ? 2 : 0) + (computing ? 4 : 0))});
        if (command == "ME0")
            return Listed(hasCard ? QByteArrayList{QByteArray::number(freeKilobytes) + "/250000"} : QByteArrayList());
        if (command == "SD?")
            return Listed({Moment(GetLocalTimeSeconds() + clockError).toString("'SD'yy/MM/dd,HH:mm:ss").toLatin1()});
        if (command.startsWith("CC1,"))
            return command == login ? "E0\r\n" : "E1 502 Wrong password\r\n";
        if (command.endsWith('?'))
            return Held(command.chopped(1));
        m_commands += request;
        return Operate(command) ? "E0\r\n" : "E1 001 System error\r\n";
    }

    TcpPeer peer;
    /// Change these under the mutex, or before the unit is used.
    std::mutex mutex;
    std::function<QByteArray(const QByteArray& request)> interfere;
    QByteArray login;
    QByteArrayList features{"MODEL:", "MW100", "CH:", "ANALOG 60", "MATH60", "OPTION:", "/M1", "VERSION:", "R3.01"};
    QByteArrayList modules{"0 : MX110-UNV-M10   ", "1 : MX110-UNV-H04   ", "2 : MX125-MKC-M10   ",
                           "3 : MX120-VAO-M08   ", "7 : MX110-UNV-H04   "};
    QByteArrayList setup;
    QMap<QByteArray, QByteArray> held{{"XV1", "XV1,1S"},
                                      {"XV2", "XV2,OFF"},
                                      {"VM", "VMOFF"},
                                      {"ML", "ML30M"},
                                      {"XD21", "XD021,COM,ENERG"},
                                      {"XD22", "XD022,ALARM,ENERG,OFF,"},
                                      {"XD23", "XD023,COM,ENERG"},
                                      {"AO31", "AO031,AO,COM,10V,-10000,10000,0"},
                                      {"AO32", "AO032,AO,TRANS,10V,-10000,10000,0,1"}};
    int decimals = 1; ///< Of channel 1.
    bool littleEndian = false;
    bool recording = false;
    bool computing = false;
    bool hasCard = true;
    int freeKilobytes = 100000;
    double clockError = 0;
    QByteArray refused; ///< A command that begins so.

private:
    static QByteArray Listed(const QByteArrayList& lines)
    {
        return "EA\r\n" + lines.join("\r\n") + (lines.isEmpty() ? "EN\r\n" : "\r\nEN\r\n");
    }

    static QDateTime Moment(double time)
    {
        return QDateTime::fromMSecsSinceEpoch(std::llround((time - RuntimeZoneOffset) * 1000), Qt::UTC);
    }

    /// "XV1" for "XV1,500mS", "SA1,2" for "SA001,2,H,...", "VM" for "VM1".
    static QByteArray KeyOf(const QByteArray& command)
    {
        const QByteArray word = command.left(2);
        if (word == "VM" || word == "ML")
            return word;
        const QByteArrayList fields = command.mid(2).split(',');
        const QByteArray number = fields[0].toInt() > 0 ? QByteArray::number(fields[0].toInt()) : fields[0];
        return word == "SA" ? word + number + ',' + QByteArray::number(fields.value(1).toInt()) : word + number;
    }

    QByteArray Held(const QByteArray& query) const
    {
        if (query == "DS")
            return Listed({m_acquiresSince ? "DS0" : "DS1"});
        const QByteArray answer = held.value(KeyOf(query));
        return answer.isEmpty() ? "E1 003 Not set\r\n" : Listed({answer});
    }

    bool Operate(const QByteArray& command)
    {
        if (!refused.isEmpty() && command.startsWith(refused))
            return false;
        if (command == "DS0" || command == "DS1")
            Acquire(command == "DS0");
        else if (command == "PS0" || command == "PS1")
            recording = command == "PS0";
        else if (command.startsWith("EX"))
            computing = command == "EX0";
        else if (command.startsWith("SD2"))
            clockError = 0;
        else if (command.startsWith("XV") || command.startsWith("XI") || command.startsWith("VM") ||
                 command.startsWith("MW") || command.startsWith("ML") || command.startsWith("SA"))
            held[KeyOf(command)] = command;
        else
            return QByteArrayList{"BO0", "CE0", "XKON", "XKOFF", "RS0", "KISTOP1", "AK0", "MF0"}.contains(command) ||
                   command.startsWith("VD") || command.startsWith("SP") || command.startsWith("ST") ||
                   SetInput(command);
        return true;
    }

    bool SetInput(const QByteArray& command)
    {
        if (!command.startsWith("SR"))
            return false;
        const int channel = command.mid(2, 3).toInt();
        m_skipped.removeAll(channel);
        if (command.endsWith(",SKIP"))
            m_skipped += channel;
        return true;
    }

    // What it measures

    double IntervalOf(int group) const
    {
        const QByteArray word = held["XV" + QByteArray::number(group)].split(',').value(1);
        const double number = word.left(word.indexOf(word.endsWith("mS") ? 'm' : 'S')).toDouble();
        return word.endsWith("mS") ? number / 1000 : number;
    }

    std::int64_t Newest(int group) const
    {
        const double interval = IntervalOf(group);
        if (!m_acquiresSince || interval <= 0)
            return 0;
        return static_cast<std::int64_t>((GetPerformanceSeconds() - m_startTicks) / interval + 1e-6);
    }

    void Acquire(bool on)
    {
        m_acquiresSince = on ? std::optional(GetLocalTimeSeconds()) : std::nullopt;
        m_startTicks = GetPerformanceSeconds();
    }

    int GroupOf(int channel) const
    {
        if (channel > 100)
            return held["VM"].mid(2).toInt();
        return held["XI" + QByteArray(channel > 10 ? "1" : "0")].split(',').value(1).toInt();
    }

    static std::vector<int> Channels(int last)
    {
        std::vector<int> channels;
        for (int channel = 1; channel <= std::min(last, 100 + MathChannels); ++channel) {
            if (channel <= Inputs || channel > 100)
                channels.push_back(channel);
        }
        return channels;
    }

    static int Number(const QByteArray& name)
    {
        return name.startsWith('A') ? 100 + name.mid(1).toInt() : name.toInt();
    }
    bool IsUsed(int channel) const { return !m_skipped.contains(channel) && channel <= 100 + UsedMathChannels; }

    QByteArrayList ChannelLines(const QByteArray& first, const QByteArray& last) const
    {
        QByteArrayList lines;
        for (int channel = Number(first); channel <= Number(last); ++channel) {
            const bool isOutput = channel > 20 && channel <= 38;
            if ((channel > Inputs && !isOutput && channel <= 100) || channel > 100 + MathChannels)
                continue;
            QByteArray line = IsUsed(channel) ? "N " : "S ";
            line += channel > 100 ? 'A' + QByteArray::number(channel - 100).rightJustified(3, '0')
                                  : QByteArray::number(channel).rightJustified(3, '0') + ' ';
            line += QByteArray(channel == 1 ? "^C" : "V").leftJustified(6) + ',';
            lines += line + "  " + QByteArray::number(channel == 1 ? decimals : channel > 30 && channel < 100 ? 3 : 0);
        }
        return lines;
    }

    // Blocks

    void Put(QByteArray& bytes, std::int64_t value, int width) const
    {
        for (int byte = 0; byte < width; ++byte)
            bytes += static_cast<char>(value >> 8 * (littleEndian ? byte : width - 1 - byte));
    }

    static void PutBig(QByteArray& bytes, std::int64_t value, int width)
    {
        while (width-- > 0)
            bytes += static_cast<char>(value >> 8 * width);
    }

    QByteArray Framed(const QByteArray& content) const
    {
        QByteArray block = "EB\r\n";
        PutBig(block, content.size() + 2, 4);
        block[4] = static_cast<char>(block[4] | (littleEndian ? 0x80 : 0));
        return block + content + "\xA5\x5A";
    }

    QByteArray Range(int group) const
    {
        QByteArray content(12, 0);
        const std::int64_t newest = Newest(group);
        PutBig(content, newest > 0 ? std::max<std::int64_t>(newest - 20000, 1) : 0, 8);
        PutBig(content, newest, 8);
        return Framed(content);
    }

    void PutRecord(QByteArray& content, int group, std::int64_t number, const std::vector<int>& channels,
                   bool isStored) const
    {
        const double time = m_acquiresSince.value_or(0) + static_cast<double>(number) * IntervalOf(group) + clockError;
        const QDateTime moment = Moment(time);
        for (const int field : {moment.date().year() % 100, moment.date().month(), moment.date().day(),
                                moment.time().hour(), moment.time().minute(), moment.time().second()})
            content += static_cast<char>(field);
        Put(content, isStored ? moment.time().msec() : 0xFFFF, 2);
        content += QByteArray(8, 0);
        for (const int channel : channels) {
            Put(content, channel, 2);
            // The first level of the first channel is "H", the second "L".
            if (isStored)
                content += QByteArray(2, 0) + QByteArray::fromHex(channel == 1 ? "11120000" : "00000000");
            else
                content += QByteArray::fromHex(channel == 1 ? "2100" : "0000");
            const std::int64_t value = isStored ? number : Newest(GroupOf(channel));
            Put(content, channel == OverflowingChannel ? 0x7FFF7FFF : value, 4);
        }
    }

    QByteArray Latest(const QByteArray& last) const
    {
        QByteArray content(4, 0);
        PutRecord(content, 1, Newest(1), Channels(Number(last)), false);
        return Framed(content);
    }

    QByteArray Stored(const QByteArrayList& fields) const
    {
        const int group = fields[0].toInt();
        const std::int64_t first = fields.value(3).toLongLong();
        const std::int64_t last = fields.value(4).toLongLong();
        const int count = fields.value(5).toInt();
        if (fields.size() != 6 || first < 1 || last > Newest(group) || last - first + 1 != count || count < 1)
            return "E1 300 No such records\r\n";
        std::vector<int> channels;
        for (const int channel : Channels(Number(fields[2]))) {
            if (channel >= Number(fields[1]) && IsUsed(channel) && GroupOf(channel) == group)
                channels.push_back(channel);
        }
        QByteArray content(12, 0);
        Put(content, count, 4);
        content += QByteArray(4, 0);
        for (std::int64_t number = first; number <= last; ++number)
            PutRecord(content, group, number, channels, true);
        return Framed(content);
    }

    const platform::MovedPort m_port{34318, peer.Port()};
    std::optional<double> m_acquiresSince;
    double m_startTicks = 0; ///< The same moment, for the number of records.
    QByteArrayList m_commands;
    QList<int> m_skipped{SkippedChannel};
};
