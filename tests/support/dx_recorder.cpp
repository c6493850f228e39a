#include "support/dx_recorder.h"

#include "common/time/calendar.h"
#include "common/time/clock.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int FileBlockSize = 100;
const QByteArray Accepted = "E0\r\n";

QByteArray List(const QByteArrayList& lines)
{
    return "EA\r\n" + (lines + QByteArrayList{"EN", ""}).join("\r\n");
}

QByteArray Number(std::int64_t value, int bytes, bool littleEndian = false)
{
    QByteArray text;
    for (int place = 0; place < bytes; ++place)
        text.insert(littleEndian ? place : 0, static_cast<char>(value >> 8 * place));
    return text;
}

/// The length of what follows it, the flags, the data and two bytes behind.
QByteArray TransferBlock(const QByteArray& data, bool last)
{
    return "EB\r\n" + Number(data.size() + 6, 4) + (last ? '\x01' : '\0') + QByteArray(3, '\0') + data + "##";
}

/// "SD24/12/31,23:59:59"
QByteArray ClockText(double time)
{
    const TimeFields fields = SplitTimeValue(time);
    const auto two = [](int number) { return QByteArray::number(number % 100).rightJustified(2, '0'); };
    return "SD" + two(fields.year) + '/' + two(fields.month) + '/' + two(fields.day) + ',' + two(fields.hour) + ':' +
           two(fields.minute) + ':' + two(fields.second);
}

} // namespace

void DXRecorder::Serve(Peer& peer)
{
    m_network = dynamic_cast<TcpPeer*>(&peer);
    if (m_network)
        m_network->greeting = prompts.front().first + "\r\n";
    peer.Serve([this](const QByteArray& request) { return Respond(request); });
}

QByteArray DXRecorder::Respond(const QByteArray& request)
{
    const std::scoped_lock lock(mutex);
    const QByteArray command = request.left(request.indexOf('\r'));
    m_commands += command;
    return IsLoggedIn() ? Answer(command) : AnswerPrompt(command);
}

QByteArrayList DXRecorder::TakeCommands()
{
    const std::scoped_lock lock(mutex);
    return std::exchange(m_commands, {});
}

QByteArrayList DXRecorder::TakeCommands(const QByteArrayList& words)
{
    QByteArrayList commands = TakeCommands();
    commands.removeIf([&words](const QByteArray& command) {
        return std::ranges::none_of(words, [&](const QByteArray& word) { return command.startsWith(word); });
    });
    return commands;
}

bool DXRecorder::IsLoggedIn()
{
    if (m_network && std::exchange(m_connection, m_network->ConnectionCount()) != m_network->ConnectionCount())
        m_prompt = 0;
    return !m_network || m_prompt == prompts.size();
}

QByteArray DXRecorder::AnswerPrompt(const QByteArray& word)
{
    if (word != prompts[m_prompt].second)
        return "E1 404 Refused\r\n";
    return ++m_prompt == prompts.size() ? Accepted : prompts[m_prompt].first + "\r\n";
}

std::int64_t DXRecorder::Now() const
{
    return static_cast<std::int64_t>(std::floor(GetLocalTimeSeconds() + clockError));
}

QByteArray DXRecorder::Answer(const QByteArray& command)
{
    for (const auto& [start, answer] : answers.asKeyValueRange()) {
        if (command.startsWith(start))
            return answer;
    }
    if (files.contains(command)) {
        m_unsentFile = files[command];
        return NextBlock();
    }
    if (command == "MI NEXT" || command == "ME NEXT" || command == "MO NEXT")
        return NextBlock();
    if (directories.contains(command))
        return List(directories[command]);
    const bool asks =
        command.endsWith('?') || QByteArrayList{"FD", "FE", "FF", "FU", "IS", "_C", "*I"}.contains(command.left(2));
    return asks ? AnswerQuery(command) : Store(command);
}

QByteArray DXRecorder::NextBlock()
{
    const QByteArray block = m_unsentFile.left(FileBlockSize);
    m_unsentFile.remove(0, FileBlockSize);
    return TransferBlock(block, m_unsentFile.isEmpty());
}

QByteArray DXRecorder::AnswerQuery(const QByteArray& command)
{
    const QByteArrayList fields = command.split(',');
    const QByteArray key = QByteArray(command.chopped(command.endsWith('?'))).replace(' ', "");
    if (command == "XV?")
        return List({"XV1s,OFF"});
    if (command == "XO?")
        return List({"XO" + output});
    if (command == "SD?")
        return List({ClockText(GetLocalTimeSeconds() + clockError)});
    if (command == "IS 0")
        return List({QByteArray::number(state)});
    if (command == "FU 0")
        return List({QByteArray("E ") + userLevel, "1 1 ENG"});
    if (command == "*I" && IsLarge())
        return "MAKER," + model + ", S5X001 ,F1.1\r\n";
    if (command == "_C")
        return SystemFile();
    if (command.startsWith("FE 4,1,"))
        return TransferBlock(setup, true);
    // The smaller families write "01" and are asked for all that they have.
    const QByteArray last = fields.value(1) == "01" ? "999" : fields.value(2);
    if (command.startsWith("FE 1,1,") || command.startsWith("FE 1,01,"))
        return ChannelList(last);
    if (command.startsWith("FD 1,1,") || command.startsWith("FD 1,01,"))
        return Scans(last, 1);
    if (command.startsWith("FF GETNEW,01,") && fields.size() == 4)
        return Scans(last, fields[3].toInt());
    if (command.startsWith("FF GET,1,") && IsLarge() && fields.size() == 4)
        return Scans(fields[2], fields[3].toInt());
    if (command.startsWith("FF GETNEW,1,") && !IsLarge() && fields.size() == 4)
        return NewScans(fields[2], fields[3].toInt());
    if (key.startsWith("SR") || key.startsWith("SO"))
        return RangeOf(key);
    if (settings.contains(key))
        return List({key + ',' + settings[key]});
    return "E1 001 Unknown query\r\n";
}

QByteArray DXRecorder::Store(const QByteArray& command)
{
    if (command == "PS0" || command == "PS1")
        state = command == "PS0" ? state | Recording : state & ~Recording;
    else if (command == "TL0" || command == "TL1")
        state = command == "TL0" ? state | Computing : state & ~Computing;
    else if (command.startsWith("SD"))
        clockError = 0;
    static const QByteArrayList words = {"AK", "BA", "BB", "BC", "BD", "BE", "BH", "BJ", "BO",
                                         "BT", "BU", "CM", "DS", "EE", "FR", "IF", "MS", "PS",
                                         "SA", "SC", "SD", "SG", "SR", "ST", "TL", "UD", "XE"};
    return words.contains(command.left(2)) ? Accepted : "E1 002 Unknown command\r\n";
}

QByteArray DXRecorder::SystemFile() const
{
    const auto computed = std::ranges::count_if(channels, [this](const Channel& c) { return IsComputed(c.number); });
    const QByteArray measuring = QByteArray::number(std::ssize(channels) - computed);
    return "MODEL:\r\n" + model + "\r\nCH:\r\nANALOG " + measuring + "\r\nMATH " + QByteArray::number(computed) +
           "\r\nOPT:\r\nMATH 99\r\nEND\r\n";
}

std::vector<DXRecorder::Channel> DXRecorder::UpTo(const QByteArray& lastNumber) const
{
    std::vector<Channel> chosen;
    std::ranges::copy_if(channels, std::back_inserter(chosen),
                         [last = lastNumber.toInt()](const Channel& channel) { return channel.number <= last; });
    return chosen;
}

QByteArray DXRecorder::ChannelList(const QByteArray& lastNumber) const
{
    QByteArrayList lines;
    for (const Channel& channel : UpTo(lastNumber)) {
        const bool isLettered = !IsLarge() && IsComputed(channel.number);
        const QByteArray number = QByteArray::number(channel.number).rightJustified(isLettered ? 2 : 3, '0');
        lines += (channel.skipped ? "S " : "  ") + QByteArray(isLettered ? "A" : "") + number +
                 channel.unit.leftJustified(7) + ',' + QByteArray::number(channel.decimals);
    }
    return List(lines);
}

QByteArray DXRecorder::RangeOf(const QByteArray& key) const
{
    const auto channel = std::ranges::find(channels, key.mid(2).toInt(), &Channel::number);
    const bool fits = channel != channels.end() && IsComputed(channel->number) == key.startsWith("SO");
    return fits ? List({key + ',' + channel->range}) : "E1 003 No such channel\r\n";
}

QByteArray DXRecorder::Scans(const QByteArray& lastNumber, int count) const
{
    QByteArray scans;
    for (std::int64_t second = Now() - count + 1; second <= Now(); ++second) {
        const TimeFields time = SplitTimeValue(static_cast<double>(second));
        for (const int field : {time.year % 100, time.month, time.day, time.hour, time.minute, time.second})
            scans += static_cast<char>(field);
        scans += QByteArray(4, '\0');
        for (const Channel& channel : UpTo(lastNumber)) {
            const unsigned a = channel.alarms;
            // A byte for each level, in pairs the other way round; or a digit for each level.
            scans += IsCX()
                         ? QByteArray("@@") + char(a >> 4 & 15) + char(a & 15) + char(a >> 12 & 15) + char(a >> 8 & 15)
                         : "@@" + Number(a, 2, true);
            scans += Number(channel.raw.value_or(RawAt(second)), IsComputed(channel.number) ? 4 : 2, littleEndian);
        }
    }
    const QByteArray counted = Number(count, 2, littleEndian) + QByteArray(2, '\0') + scans + "##";
    return "EB\r\n" + Number(counted.size() + 4, 4) + (littleEndian ? '\x80' : '\0') + QByteArray(3, '\0') + counted;
}

QByteArray DXRecorder::NewScans(const QByteArray& lastNumber, int most)
{
    const auto count = static_cast<int>(std::clamp<std::int64_t>(Now() - m_handedOut, 0, most));
    m_handedOut = Now();
    return Scans(lastNumber, count);
}
