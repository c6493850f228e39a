#include "support/darwin_unit.h"

#include "common/time/calendar.h"
#include "common/time/clock.h"

#include <algorithm>
#include <cmath>

namespace {

const QByteArray Accepted = "E0\r\n";
constexpr double MeasuringInterval = 0.1;

} // namespace

void DarwinUnit::Append(QByteArray& bytes, int value, int count) const
{
    for (int place = 0; place < count; ++place)
        bytes += static_cast<char>(value >> 8 * (m_lowByteFirst ? place : count - 1 - place));
}

/// The sum over all but the first two bytes and the very last, and over the length without the last two, is 255.
QByteArray DarwinUnit::Sealed(QByteArray block) const
{
    if (!m_withChecksums)
        return block + QByteArray(2, '\0');
    const auto length = static_cast<unsigned>(block.size());
    unsigned sum = (length & 0xFF) + (length >> 8);
    for (qsizetype at = 2; at < block.size(); ++at)
        sum += static_cast<unsigned char>(block[at]);
    return block + static_cast<char>(0xFF - (sum & 0xFF)) + '#';
}

void DarwinUnit::Serve(Peer& peer)
{
    peer.Serve([this](const QByteArray& request) {
        const std::scoped_lock lock(mutex);
        const QByteArray command = request.trimmed();
        m_commands += command;
        return Answer(command);
    });
}

QByteArray DarwinUnit::RespondOnBus(const QByteArray& text)
{
    const std::scoped_lock lock(mutex);
    QByteArray output;
    for (const QByteArray& line : text.split('\n')) {
        const QByteArray command = line.trimmed();
        if (command.isEmpty())
            continue;
        m_commands += command;
        output = Answer(command);
    }
    return output.startsWith('E') && output.size() == Accepted.size() ? QByteArray() : output;
}

QByteArrayList DarwinUnit::TakeCommands()
{
    const std::scoped_lock lock(mutex);
    return std::exchange(m_commands, {});
}

QByteArrayList DarwinUnit::TakeCommands(const QByteArrayList& words)
{
    QByteArrayList commands = TakeCommands();
    commands.removeIf([&words](const QByteArray& command) {
        return std::ranges::none_of(words, [&](const QByteArray& word) { return command.startsWith(word); });
    });
    return commands;
}

std::vector<DarwinUnit::Channel> DarwinUnit::Kind(bool math) const
{
    std::vector<Channel> chosen;
    std::ranges::copy_if(channels, std::back_inserter(chosen),
                         [math](const Channel& channel) { return channel.name.startsWith('A') == math; });
    return chosen;
}

QByteArray DarwinUnit::Answer(const QByteArray& command)
{
    if (std::ranges::any_of(refused, [&](const QByteArray& start) { return command.startsWith(start); }))
        return "E1\r\n";
    if (command == "\033S")
        return "ER00\r\n";
    // A station on a common line echoes its address.
    if (command.startsWith("\033O ") || command.startsWith("\033C "))
        return command + "\r\n";
    if (command == "\033T") {
        m_triggered = true;
        return Accepted;
    }
    if (command.startsWith("TS") && command.size() == 3) {
        m_transfer = command[2];
        m_triggered = false;
        return Accepted;
    }
    if (command.startsWith("SD"))
        clockError = 0;
    if (command.startsWith("BO"))
        m_lowByteFirst = command == "BO1";
    if (command.startsWith("CS"))
        m_withChecksums = command == "CS1";
    static const QByteArrayList words = {"CS", "BO", "UD", "IM", "AO", "SD", "CM", "VD", "DS",
                                         "XE", "EX", "AK", "AR", "WS", "SA", "SR", "SN", "RS"};
    if (words.contains(command.left(2)))
        return Accepted;
    if (command.startsWith("MF"))
        return AnswerMemory(command);
    return command.startsWith('_') && !command.startsWith("_D") && !command.startsWith("_F") ? AnswerSetup(command)
                                                                                             : AnswerData(command);
}

QByteArray DarwinUnit::AnswerData(const QByteArray& command)
{
    const bool isReady = std::exchange(m_triggered, m_triggered && m_transfer == '0' && !command.startsWith("FM3"));
    const auto last = [this](bool math) { return Kind(math).empty() ? QByteArray() : Kind(math).back().name; };
    if (isReady && m_transfer == '0' && command == "FM1,001," + last(false))
        return NormalBlock(false);
    if (isReady && m_transfer == '0' && command == "FM3,A01," + last(true))
        return NormalBlock(true);
    if (isReady && m_transfer == '2' && command.startsWith("LF"))
        return ChannelLines();
    if (isReady && m_transfer == '1' && command.startsWith("LF"))
        return settings.join("\r\n") + "\r\nEN\r\n";
    if (isReady && m_transfer == '9' && command.startsWith("LF"))
        return "XV0.1,OFF\r\nEN\r\n";
    if (isReady && m_transfer == '5' && command == "CF0")
        return "UNITS\r\n" + modules + "EN\r\n";
    if (command.startsWith("_F0,001,")) {
        m_buffering = true;
        m_withAlarms = command.split(',')[3] == "1";
        m_bufferInterval = MeasuringInterval * command.split(',').last().toInt();
        m_lastBuffering = GetLocalTimeSeconds();
        return "0\r\n";
    }
    if (command == "_F1") {
        m_buffering = false;
        return Accepted;
    }
    if (fillsBuffer)
        FillBuffer();
    if (m_buffering && command == "_D1")
        return QByteArray::number(std::ssize(buffer)) + "\r\n";
    if (m_buffering && (command == "_D0" || command == "_D2"))
        return NextBuffered(command == "_D2");
    return "E1\r\n";
}

void DarwinUnit::FillBuffer()
{
    while (m_buffering && m_lastBuffering + m_bufferInterval <= GetLocalTimeSeconds()) {
        m_lastBuffering += m_bufferInterval;
        buffer.push_back({.time = m_lastBuffering, .raw = channels.front().raw});
    }
}

QByteArray DarwinUnit::NormalBlock(bool math) const
{
    const TimeFields time = SplitTimeValue(GetLocalTimeSeconds() + clockError);
    QByteArray block = "@@";
    for (const int field : {time.year % 100, time.month, time.day, time.hour, time.minute, time.second})
        block += static_cast<char>(field);
    for (const Channel& channel : Kind(math)) {
        block += "##";
        Append(block, static_cast<int>(channel.alarms), 2);
        Append(block, channel.raw, math ? 4 : 2);
    }
    return Sealed(block);
}

QByteArray DarwinUnit::NextBuffered(bool again)
{
    if (!again) {
        if (buffer.empty())
            return "E1\r\n";
        if (std::exchange(buffer.front().lost, false))
            return {};
        m_last = buffer.front();
        buffer.pop_front();
    }
    QByteArray block = BufferedBlock(m_last);
    if (std::exchange(m_last.damaged, false))
        block[20] = static_cast<char>(block[20] ^ 1);
    return block;
}

QByteArray DarwinUnit::BufferedBlock(const BufferedScan& scan) const
{
    const TimeFields time = SplitTimeValue(scan.time);
    QByteArray block = "@@@@@@";
    for (const int field : {time.second, time.minute, time.hour, time.day, time.month, time.year % 100,
                            static_cast<int>(time.fraction * 10 + 1e-6), 0})
        block += static_cast<char>(field);
    for (const Channel& channel : channels) {
        Append(block, scan.raw, channel.name.startsWith('A') ? 4 : 2);
        if (m_withAlarms)
            Append(block, static_cast<int>(channel.alarms), 2);
    }
    return Sealed(block);
}

QByteArray DarwinUnit::ChannelLines() const
{
    QByteArray lines;
    for (std::size_t index = 0; index < channels.size(); ++index) {
        const Channel& channel = channels[index];
        lines += QByteArray(channel.skipped ? "S" : "N") + (index + 1 == channels.size() ? "E" : " ") + channel.name +
                 channel.unit.leftJustified(6) + ',' + QByteArray::number(channel.decimals) + "\r\n";
    }
    return lines;
}

QByteArray DarwinUnit::AnswerSetup(const QByteArray& command)
{
    if (command == "_C")
        return description + "LE01T1\r\nLE02X2\r\nEND\r\n";
    if (command == "_B1" || command == "_B0")
        return Accepted;
    if (command == "_H")
        return hardware + "\r\n";
    if (command == "_X")
        return "X=" + QByteArray(24 * 4, '0') + "\r\n";
    if (command == "_TD")
        return QByteArray(16 * 4, '0') + "\r\n";
    if (command == "_V")
        return "VE01M1\r\nVE02X1\r\nEND\r\n";
    static const QMap<QByteArray, QByteArray> setup = {{"_T5,001,060", "DM001\r\n"},
                                                       {"_T6,001,060", "DR001\r\n"},
                                                       {"_T7", "DI0\r\n"},
                                                       {"_T0,001,060", "SR001,VOLT,2V,0,1\r\n"},
                                                       {"_T1,001,060", "SN001,V\r\n"},
                                                       {"_T2,001,060", "SA001,1,OFF\r\n"},
                                                       {"_T3", "SG01,TEXT\r\n"},
                                                       {"_T4", "SV0.5\r\nMH1\r\n"}};
    return setup.contains(command) ? setup[command] + "EN\r\n" : "E1\r\n";
}

QByteArray DarwinUnit::AnswerMemory(const QByteArray& command)
{
    const QByteArrayList fields = command.split(',');
    if (!m_triggered || m_transfer != '3')
        return "E1\r\n";
    if (command == "MF0") {
        QByteArray lines = " ********,A,0,0\r\n";
        lines.replace("********", "        ");
        for (const MemoryFile& file : memory)
            lines += ' ' + file.name.leftJustified(8) + ",A," + QByteArray::number(std::ssize(file.records)) + ',' +
                     QByteArray::number(std::ssize(channels)) + "\r\n";
        return lines + "END\r\n";
    }
    const auto file = std::ranges::find(memory, fields.value(1), &MemoryFile::name);
    if (file == memory.end())
        return "E1\r\n";
    if (fields[0] == "MF3") {
        const std::vector<Channel> chosen = Kind(fields.value(2).startsWith('A'));
        if (chosen.empty())
            return "E1\r\n";
        QByteArray lines = "STATE\r\n";
        for (const Channel& channel : chosen)
            lines += ' ' + channel.name + "-ON\r\n";
        return lines + " 599-OFF\r\nEND\r\n";
    }
    if (fields[0] != "MF2" || fields.value(2) != channels.front().name || fields.value(3) != channels.back().name)
        return "E1\r\n";
    QByteArray answer = file->name + ",A,1," + file->interval + "\r\n24-12-24 10:00:00\r\n" + ChannelLines() + "@@@@";
    if (file->sendsOnlyHead)
        return answer;
    for (const std::vector<int>& record : file->records) {
        for (std::size_t index = 0; index < channels.size(); ++index)
            Append(answer, record.at(index), channels[index].name.startsWith('A') ? 4 : 2);
    }
    return answer;
}
