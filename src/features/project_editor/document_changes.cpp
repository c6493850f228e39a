#include "features/project_editor/document_changes.h"

#include "features/project_editor/config_session.h"

#include <algorithm>

namespace {

class Follower {
public:
    Follower(ProjectSettings& edited, const ProjectSettings& before, const ProjectSettings& now)
        : m_edited(edited), m_before(before), m_now(now)
    {
    }

    void FollowAll()
    {
        FollowBands();
        FollowZeroMeasurement();
        FollowDescription();
        Follow(&ProjectSettings::onlineLayout);
        Follow(&ProjectSettings::offlineLayout);
        Follow(&ProjectSettings::presetTimes);
        Follow(&ProjectSettings::userColors);
        Follow(&ProjectSettings::reduction);
        Follow(&ProjectSettings::timeSync);
        Follow(m_edited.electronicRecords.destinationFolder, m_before.electronicRecords.destinationFolder,
               m_now.electronicRecords.destinationFolder);
        m_edited.referenceFile = m_now.referenceFile;
    }

private:
    template <class T>
    static void Follow(T& edited, const T& before, const T& now)
    {
        if (edited == before)
            edited = now;
    }

    template <class T>
    void Follow(T ProjectSettings::*setting)
    {
        Follow(m_edited.*setting, m_before.*setting, m_now.*setting);
    }

    /// A configuration only chooses among the bands.
    void FollowBands()
    {
        AlarmSettings& alarms = m_edited.alarms;
        const auto nameOfChosen = [](const ProjectSettings& settings) {
            const auto index = static_cast<std::size_t>(settings.alarms.dynamicAlarmFileIndex);
            return index < settings.dynamicAlarmFiles.size() ? settings.dynamicAlarmFiles[index].name : QString();
        };
        const QString chosen = nameOfChosen(m_edited);
        const bool choosesOther = chosen != nameOfChosen(m_before);
        const auto found = std::ranges::find(m_now.dynamicAlarmFiles, chosen, &DAFInfo::name);

        m_edited.dynamicAlarmFiles = m_now.dynamicAlarmFiles;
        Follow(alarms.useDynamicAlarmFile, m_before.alarms.useDynamicAlarmFile, m_now.alarms.useDynamicAlarmFile);
        alarms.dynamicAlarmFileIndex = choosesOther && found != m_now.dynamicAlarmFiles.end()
                                           ? static_cast<int>(found - m_now.dynamicAlarmFiles.begin())
                                           : m_now.alarms.dynamicAlarmFileIndex;
        if (m_now.dynamicAlarmFiles.empty())
            alarms.useDynamicAlarmFile = false;
    }

    void FollowZeroMeasurement()
    {
        const int chosen = m_edited.zeroMeasurement.selected;
        const bool choosesOther = chosen != m_before.zeroMeasurement.selected;
        m_edited.zeroMeasurement = m_now.zeroMeasurement;
        if (choosesOther && chosen < std::ssize(m_now.zeroMeasurement.records))
            m_edited.zeroMeasurement.selected = chosen;
    }

    void FollowDescription()
    {
        ProjectDescription& edited = m_edited.description;
        const ProjectDescription& before = m_before.description;
        const ProjectDescription& now = m_now.description;
        for (int line = 0; line < ProjectCommentCount; ++line) {
            Follow(edited.comments[line], before.comments[line], now.comments[line]);
            Follow(edited.commentTitles[line], before.commentTitles[line], now.commentTitles[line]);
        }
        Follow(edited.additionalInfo, before.additionalInfo, now.additionalInfo);
    }

    ProjectSettings& m_edited;
    const ProjectSettings& m_before;
    const ProjectSettings& m_now;
};

} // namespace

void FollowDocument(ConfigSession& session)
{
    if (!session.editingCopy)
        return;
    const ProjectSettings& now = session.document->settings;
    Follower(session.editProject->settings, session.followed, now).FollowAll();
    session.followed = now;
}
