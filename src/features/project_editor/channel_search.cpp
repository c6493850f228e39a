#include "features/project_editor/channel_search.h"

#include "common/busy.h"
#include "common/strings/string_helpers.h"
#include "engine/project/model/channels/channel_ops.h"

#include <algorithm>

namespace {

using Matches = std::function<bool(const QString& text)>;

bool HasText(const AlarmActionInfo& action, const Matches& matches)
{
    if (action.type == ALARM_ACTION_NONE || action.type == ALARM_ACTION_IRIMAGE)
        return false;
    if (action.type == ALARM_ACTION_SMS && std::ranges::any_of(action.smsNumbers, matches))
        return true;
    if (action.type == ALARM_ACTION_EMAIL &&
        (matches(action.recipient1) || matches(action.recipient2) || matches(action.subject)))
        return true;
    return matches(action.text);
}

bool HasText(const CProject& project, const Channel& channel, const Matches& matches)
{
    const ChannelSettings& settings = channel.settings;
    if (matches(GetDeviceName(DeviceOf(channel))) || matches(settings.inputName) || matches(settings.unit) ||
        matches(settings.tag) || matches(settings.comment) || matches(settings.formula))
        return true;
    for (int column = 0; column < UserColumnCount; ++column) {
        if (project.settings.userColumns[column].type != UserColumnType::CheckBox &&
            matches(settings.userColumns[column].text))
            return true;
    }
    return std::ranges::any_of(settings.outputs, matches, &ChannelOutput::outputName) ||
           std::ranges::any_of(settings.alarmAnalogOutputs, matches, &AlarmAnalogOutput::outputName) ||
           std::ranges::any_of(settings.levels, [&](const AlarmLevelSettings& level) {
               return std::ranges::any_of(
                   level.actions, [&](int action) { return HasText(project.settings.alarms.Action(action), matches); });
           });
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
    const int count = session.Channels().Count();
    DoLongWork("Search text", BusyFlag::NoCancel, [&](const WorkReport& report) {
        while (position < count && !HasText(*session.editProject, session.Channels()[position], matches))
            report(static_cast<double>(++position) / count);
    });
    if (position >= count)
        return std::nullopt;
    m_lastFoundChannel = position + 1;
    return position;
}
