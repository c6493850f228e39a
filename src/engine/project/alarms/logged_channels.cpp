#include "engine/project/alarms/logged_channels.h"

#include "common/strings/characters.h"
#include "engine/project/alarms/alarm_file_reader.h"
#include "engine/project/model/project.h"

#include <algorithm>

LoggedChannels::LoggedChannels(const CProject& project)
{
    m_labels.reserve(project.channels.Count());
    for (const Channel& channel : project.channels)
        m_labels.emplace_back(BlankControlChars(channel.settings.inputName), BlankControlChars(channel.settings.tag));
}

int LoggedChannels::NumberNow(const AlarmHistoryListInfo& alarm)
{
    const Label logged(alarm.channelName, alarm.tag);
    const bool exists = alarm.channel >= 1 && alarm.channel <= std::ssize(m_labels);
    const Label present = exists ? m_labels[alarm.channel - 1] : Label();
    if (exists && present == logged)
        return alarm.channel;

    if (m_numbers.isEmpty()) {
        for (int number = 1; number <= std::ssize(m_labels); ++number)
            m_numbers.insert(m_labels[number - 1], number);
    }
    if (const QList<int> alike = m_numbers.values(logged); !alike.isEmpty())
        return std::ranges::min(alike, {}, [&](int number) { return std::abs(number - alarm.channel); });
    // It may have got another tag or another input since.
    const bool isKnown = present.first == logged.first || (!logged.second.isEmpty() && present.second == logged.second);
    return exists && isKnown ? alarm.channel : 0;
}
