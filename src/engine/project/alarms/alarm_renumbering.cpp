#include "engine/project/alarms/alarm_renumbering.h"

#include "common/files/crc_trailer.h"
#include "common/files/file_content.h"
#include "common/format.h"
#include "common/numbers/crc16.h"
#include "common/numbers/number_scanner.h"
#include "common/strings/characters.h"
#include "common/strings/stored_text.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/alarms/alarm_lines.h"
#include "engine/project/alarms/logged_channels.h"

#include <algorithm>
#include <map>

namespace {

constexpr char CrcLineMark = '!';
constexpr char TextLineMark[] = "#~";
constexpr int CrcDigits = 4;
constexpr char TagEnd = '\x01';

class Renumbering {
public:
    Renumbering(const CProject& project, const ChannelRenumbering& renumber) : m_logged(project), m_renumber(renumber)
    {
    }

    /// The line under its new number; empty when its channel is gone.
    QByteArray Convert(const QByteArray& line)
    {
        if (line.startsWith(CrcLineMark)) {
            const QByteArray digits = line.mid(1, CrcDigits);
            const QByteArray body = line.mid(1 + CrcDigits + 1);
            const QByteArray converted = ConvertBody(body);
            return converted.isEmpty() ? converted
                                       : CrcLineMark + CrcOf(converted, CrcMatches(body, digits)) + ',' + converted;
        }
        const qsizetype mark = line.lastIndexOf(TextLineMark);
        if (mark < 0)
            return line;
        // A line of earlier versions: "001: name".
        const QByteArray body = line.first(mark);
        const QByteArray name = body.mid(body.indexOf(':') + 2).split('\t').front();
        const int number =
            m_renumber(m_logged.NumberNow({.channel = LeadingInt(body), .channelName = FromStoredText(name)}));
        const QByteArray converted = WithNumber(body, number);
        const bool intact = CrcMatches(body, line.mid(mark + static_cast<qsizetype>(qstrlen(TextLineMark))));
        return number == 0 ? QByteArray() : converted + TextLineMark + CrcOf(converted, intact);
    }

private:
    /// As the lines of an alarm name it: the logged number, the alarm's name and its start.
    using Key = std::tuple<int, QByteArray, QByteArray>;

    static QByteArray WithNumber(const QByteArray& text, int number)
    {
        return FormatBytes("%03d", number) + text.mid(std::ranges::find_if_not(text, IsAsciiDigit) - text.begin());
    }

    /// What was altered must not look intact in the copy.
    static QByteArray CrcOf(const QByteArray& body, bool intact)
    {
        const unsigned crc = ComputeCrc16(body);
        return FormatBytes("%04x", intact ? crc : crc ^ 1U);
    }

    QByteArray ConvertBody(const QByteArray& body)
    {
        const QList<QByteArray> fields = body.split('\t');
        const bool isFollowUp = !body.isEmpty() && !IsAsciiDigit(body.front());
        if (fields.size() < (isFollowUp ? 3 : 4))
            return {};
        int number = 0;
        if (isFollowUp) {
            const int logged = LeadingInt(fields[0].mid(1));
            const auto alarm = m_numbers.find({logged, fields[1], fields[2]});
            number = alarm == m_numbers.end() ? 0 : alarm->second;
            // From then on the alarm is acknowledged under the new start.
            if (body.front() == StartCorrectionMark && fields.size() > 3)
                m_numbers[{logged, fields[1], fields[3]}] = number;
        } else {
            const qsizetype comma = fields[0].indexOf(',');
            const QList<QByteArray> description = fields[1].split(TagEnd);
            const AlarmHistoryListInfo alarm{.channel = LeadingInt(fields[0]),
                                             .channelName = FromStoredText(fields[0].mid(comma + 1)),
                                             .tag = FromStoredText(description[0]),
                                             .channelComment = FromStoredText(description.value(1))};
            number = m_renumber(m_logged.NumberNow(alarm));
            m_numbers[{alarm.channel, fields[2], fields[3].split(',')[0]}] = number;
        }
        const qsizetype first = isFollowUp ? 1 : 0;
        return number == 0 ? QByteArray() : body.first(first) + WithNumber(body.mid(first), number);
    }

    LoggedChannels m_logged;
    const ChannelRenumbering& m_renumber;
    std::map<Key, int> m_numbers;
};

} // namespace

bool RenumberAlarmFile(const QString& file, const CProject& project, const ChannelRenumbering& renumber)
{
    const std::optional<QByteArray> content = ReadWholeFile(file);
    if (!content)
        return false;
    Renumbering renumbering(project, renumber);
    QByteArray converted;
    for (QByteArray line : content->split('\n')) {
        if (line.endsWith('\r'))
            line.chop(1);
        if (const QByteArray renewed = renumbering.Convert(line); !renewed.isEmpty())
            converted += renewed + "\r\n";
    }
    return WriteWholeFile(file, converted);
}
