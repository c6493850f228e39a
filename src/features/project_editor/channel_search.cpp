#include "features/project_editor/channel_search.h"

#include "common/strings/string_helpers.h"
#include "engine/project/model/channels/channel_ops.h"

#include <algorithm>

namespace {

void AddActionTexts(QStringList& texts, const AlarmActionInfo& action)
{
    if (action.type == ALARM_ACTION_NONE || action.type == ALARM_ACTION_IRIMAGE)
        return;
    texts << action.text;
    if (action.type == ALARM_ACTION_SMS)
        texts << QStringList(action.smsNumbers.begin(), action.smsNumbers.end());
    else if (action.type == ALARM_ACTION_EMAIL)
        texts << action.recipient1 << action.recipient2 << action.subject;
}

QStringList SearchedTexts(const CProject& project, const Channel& channel)
{
    const ChannelSettings& settings = channel.settings;
    QStringList texts{GetDeviceName(DeviceOf(channel)),
                      settings.inputName,
                      settings.unit,
                      settings.tag,
                      settings.comment,
                      settings.formula};
    for (int column = 0; column < UserColumnCount; ++column) {
        if (project.settings.userColumns[column].type != UserColumnType::CheckBox)
            texts << settings.userColumns[column].text;
    }
    for (int slot = 0; slot < OutputsPerChannel; ++slot)
        texts << settings.outputs[slot].outputName << settings.alarmAnalogOutputs[slot].outputName;
    for (const AlarmLevelSettings& level : settings.levels) {
        for (const int action : level.actions)
            AddActionTexts(texts, project.settings.alarms.Action(action));
    }
    return texts;
}

} // namespace

std::optional<int> ChannelSearch::Find(const ConfigSession& session, const QString& pattern)
{
    m_searchHistory.removeAll(pattern);
    m_searchHistory.prepend(pattern);
    const std::vector<Channel*> marked = session.MarkedChannels();
    m_lastFoundChannel = marked.empty() ? 0 : marked.front()->number - 1;
    return FindFrom(session, m_lastFoundChannel);
}

std::optional<int> ChannelSearch::FindNext(const ConfigSession& session)
{
    if (m_searchHistory.isEmpty())
        return std::nullopt;
    const std::optional<int> hit = FindFrom(session, m_lastFoundChannel);
    return hit ? hit : FindFrom(session, 0);
}

std::optional<int> ChannelSearch::FindFrom(const ConfigSession& session, int position)
{
    const auto matches = [this](const QString& text) { return WildcardMatch(text, m_searchHistory.first(), true); };
    for (; position < session.Channels().Count(); ++position) {
        if (std::ranges::any_of(SearchedTexts(*session.editProject, session.Channels()[position]), matches)) {
            m_lastFoundChannel = position + 1;
            return position;
        }
    }
    return std::nullopt;
}
