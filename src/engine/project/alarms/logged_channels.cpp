#include "engine/project/alarms/logged_channels.h"

#include "common/strings/characters.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/model/project.h"

#include <algorithm>

namespace {

/// Of numbers in ascending order.
int Nearest(const std::vector<int>& numbers, int wanted)
{
    const auto next = std::ranges::lower_bound(numbers, wanted);
    if (next == numbers.begin())
        return *next;
    const int before = next[-1];
    return next == numbers.end() || wanted - before < *next - wanted ? before : *next;
}

} // namespace

LoggedChannels::Label LoggedChannels::MakeLabel(QString input, const QString& tag, const QString& comment)
{
    // The files do not keep blanks at its end.
    while (input.endsWith(u' '))
        input.chop(1);
    return {input, tag.isEmpty() ? comment : tag};
}

LoggedChannels::LoggedChannels(const CProject& project)
{
    m_labels.reserve(project.channels.Count());
    for (const Channel& channel : project.channels) {
        const ChannelSettings& settings = channel.settings;
        m_comments.push_back(BlankControlChars(settings.comment));
        m_labels.push_back(
            MakeLabel(BlankControlChars(settings.inputName), BlankControlChars(settings.tag), m_comments.back()));
    }
}

int LoggedChannels::NumberNow(const AlarmHistoryListInfo& alarm)
{
    const Label logged = MakeLabel(alarm.channelName, alarm.tag, alarm.channelComment);
    const bool exists = alarm.channel >= 1 && alarm.channel <= std::ssize(m_labels);
    const Label present = exists ? m_labels[alarm.channel - 1] : Label();
    const bool hasInput = exists && present.first == logged.first;
    // Without a tag and a comment then, it may have got them since.
    if (hasInput && (logged.second.isEmpty() || present.second == logged.second))
        return alarm.channel;

    if (m_numbers.isEmpty()) {
        for (int number = 1; number <= std::ssize(m_labels); ++number) {
            const Label& label = m_labels[number - 1];
            m_numbers[label].push_back(number);
            if (!label.second.isEmpty())
                m_numbers[{label.first, {}}].push_back(number);
            m_numbersByComment[{label.first, m_comments[number - 1]}].push_back(number);
        }
    }
    if (const auto alike = m_numbers.constFind(logged); alike != m_numbers.cend())
        return Nearest(*alike, alarm.channel);
    // It may have got another tag beside its comment since.
    const auto alike = m_numbersByComment.constFind({logged.first, alarm.channelComment});
    if (alike != m_numbersByComment.cend() && !alarm.channelComment.isEmpty())
        return Nearest(*alike, alarm.channel);
    // It may have got another tag or another input since.
    const bool isKnown = hasInput || (!logged.second.isEmpty() && present.second == logged.second);
    return exists && isKnown ? alarm.channel : 0;
}
