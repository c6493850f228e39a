#include "support/standard_recorder.h"

#include "common/time/calendar.h"
#include "common/time/clock.h"

#include <algorithm>

QByteArray StandardRecorder::RespondOnBus(const QByteArray& text)
{
    const std::scoped_lock lock(mutex);
    QByteArray output;
    for (const QByteArray& line : text.split('\n')) {
        const QByteArray command = line.trimmed();
        if (command.isEmpty())
            continue;
        m_commands += command;
        output = command == "\033S" ? "ER00\r\n" : Answer(command);
    }
    return output;
}

void StandardRecorder::Serve(Peer& peer)
{
    peer.Serve([this](const QByteArray& request) {
        const std::scoped_lock lock(mutex);
        const QByteArray command = request.trimmed();
        if (command == "\033S")
            return std::exchange(m_status, "ER00\r\n");
        m_commands += command;
        return Answer(command);
    });
}

QByteArrayList StandardRecorder::TakeCommands()
{
    const std::scoped_lock lock(mutex);
    return std::exchange(m_commands, {});
}

QByteArray StandardRecorder::Number(int channel) const
{
    const int number = model == HR2500 ? channel / 60 * 100 + channel % 60 + 1 : channel + 1;
    return QByteArray::number(number).rightJustified(model == HR2500 ? 3 : 2, '0');
}

QByteArray StandardRecorder::Answer(const QByteArray& command)
{
    static const QByteArrayList plain = {"BO1", "SS0", "IM2", "UD0"};
    if (!refused.isEmpty() && command.startsWith(refused)) {
        m_status = "ER02 Parameter error\r\n";
        return {};
    }
    if (plain.contains(command))
        return {};
    if (command.startsWith("SD") && command.size() == 19) {
        TimeFields time;
        std::sscanf(command.constData(), "SD%d/%d/%d,%d:%d:%d", &time.year, &time.month, &time.day, &time.hour,
                    &time.minute, &time.second);
        time.year += 2000;
        clockError = MakeTimeValue(time) - GetLocalTimeSeconds();
        return {};
    }
    if (command.startsWith("SA") || command.startsWith("SR") || command.startsWith("SN")) {
        setup += command;
        return {};
    }
    if (command.startsWith("TS") && command.size() == 3) {
        m_transfer = command[2];
        return {};
    }
    const auto range = [this, &command](const QByteArray& word, const QByteArray& separator) {
        const QByteArray last = Number(static_cast<int>(channels.size()) - 1);
        return command == word + Number(0) + separator + last;
    };
    if (command == "\033T") {
        m_triggered = true;
        // This model has the format before, and lists all without being asked.
        if (model != LR8100)
            return {};
        if (m_transfer == '0')
            return m_formatChosen ? Scan(static_cast<int>(channels.size())) : QByteArray();
        return m_transfer == '2' ? UnitLines() : setup.join("\r\n") + "\r\nEN\r\n";
    }
    if (model == LR8100 && command == "FM1") {
        m_formatChosen = true;
        return {};
    }
    const bool spaced = model == HR2300;
    const QByteArray separator = spaced ? ", " : ",";
    if (m_triggered && m_transfer == '0' && range(model == HR2500 ? "FM2," : spaced ? "FM1, " : "FM1,", separator))
        return Scan(static_cast<int>(channels.size()));
    if (m_triggered && m_transfer == '2' && range(spaced ? "LF " : "LF", separator))
        return UnitLines();
    if (m_triggered && m_transfer == '1' && command.startsWith("LF"))
        return setup.join("\r\n") + "\r\nEN\r\n";
    m_status = "ER01 Command error\r\n";
    return {};
}

QByteArray StandardRecorder::Scan(int count) const
{
    if (!scan.isEmpty())
        return scan;
    const TimeFields time = SplitTimeValue(GetLocalTimeSeconds() + clockError);
    QByteArray bytes = "\x01\x02";
    for (const int field : {time.year % 100, time.month, time.day, time.hour, time.minute, time.second})
        bytes += static_cast<char>(field);
    for (int index = 0; index < count; ++index) {
        const Channel& channel = channels[index];
        const char number = static_cast<char>(index % 60 + 1);
        const char lowAlarms = static_cast<char>(channel.alarms);
        const char highAlarms = static_cast<char>(channel.alarms >> 8);
        const char low = static_cast<char>(channel.raw);
        const char high = static_cast<char>(channel.raw >> 8);
        switch (model) {
        case HR2300:
            bytes.append(number).append(lowAlarms).append(highAlarms).append('#').append(low).append(high);
            break;
        case HR2500:
            bytes.append(char(index / 60)).append(number).append(lowAlarms).append(highAlarms).append(high).append(low);
            break;
        case LR8100:
            bytes.append(number).append(lowAlarms).append(low).append(high);
            break;
        case UR1000:
            bytes.append(number).append(lowAlarms).append(highAlarms).append(low).append(high);
            break;
        }
    }
    return bytes;
}

QByteArray StandardRecorder::UnitLines() const
{
    QByteArray lines;
    for (std::size_t index = 0; index < channels.size(); ++index) {
        const Channel& channel = channels[index];
        lines += channel.skipped ? "S" : "N";
        lines += index + 1 == channels.size() ? "E" : " ";
        if (channel.skipped) {
            lines += Number(static_cast<int>(index)) + "\r\n";
            continue;
        }
        if (model == LR8100)
            lines += ' ' + channel.unit.leftJustified(6) + ',';
        else
            lines += Number(static_cast<int>(index)) + channel.unit.leftJustified(6) + ',';
        lines += QByteArray::number(channel.decimals) + "\r\n";
    }
    return lines;
}
