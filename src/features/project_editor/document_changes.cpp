#include "features/project_editor/document_changes.h"

#include "common/connector.h"
#include "engine/hooks/resource_analyses.h"
#include "engine/project/change/take_over.h"
#include "engine/project/groups/channel_removal.h"
#include "engine/project/model/channels/channel_renumbering.h"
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
        Follow(&ProjectSettings::secondCopy);
        Follow(m_edited.electronicRecords.destinationFolder, m_before.electronicRecords.destinationFolder,
               m_now.electronicRecords.destinationFolder);
        m_edited.referenceFile = m_now.referenceFile;
        FollowEntries(&ProjectSettings::tripLines, &TripLineInfo::active, &TripLineInfo::value);
        FollowEntries(&ProjectSettings::userCurves, &UserCurveInfo::showInTrend, &UserCurveInfo::tables);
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

    /// What scripts change in the entries of a list, which only a configuration makes and deletes.
    template <class Entry, class... Fields>
    void FollowEntries(std::vector<Entry> ProjectSettings::*list, Fields Entry::*... fields)
    {
        std::vector<Entry>& edited = m_edited.*list;
        const std::vector<Entry>& before = m_before.*list;
        const std::vector<Entry>& now = m_now.*list;
        if (edited.size() != before.size() || now.size() != before.size())
            return;
        for (std::size_t place = 0; place < edited.size(); ++place)
            (Follow(edited[place].*fields, before[place].*fields, now[place].*fields), ...);
    }

    /// A configuration only chooses among the bands, and the choice stays when others are made or deleted.
    void FollowBands()
    {
        AlarmSettings& alarms = m_edited.alarms;
        const auto nameOfChosen = [](const ProjectSettings& settings) {
            const auto index = static_cast<std::size_t>(settings.alarms.dynamicAlarmFileIndex);
            return index < settings.dynamicAlarmFiles.size() ? settings.dynamicAlarmFiles[index].name : QString();
        };
        const QString chosen = nameOfChosen(m_edited);
        const bool switchesOn = alarms.useDynamicAlarmFile && !m_before.alarms.useDynamicAlarmFile;
        const bool isChoice = switchesOn || chosen != nameOfChosen(m_before);
        const auto found = std::ranges::find(m_now.dynamicAlarmFiles, chosen, &DAFInfo::name);
        const bool isGone = found == m_now.dynamicAlarmFiles.end();

        m_edited.dynamicAlarmFiles = m_now.dynamicAlarmFiles;
        Follow(alarms.useDynamicAlarmFile, m_before.alarms.useDynamicAlarmFile, m_now.alarms.useDynamicAlarmFile);
        // No other band is switched on in its place.
        if (isChoice && isGone)
            alarms.useDynamicAlarmFile = m_now.alarms.useDynamicAlarmFile;
        alarms.dynamicAlarmFileIndex = isChoice && !isGone ? static_cast<int>(found - m_now.dynamicAlarmFiles.begin())
                                                           : m_now.alarms.dynamicAlarmFileIndex;
        if (m_now.dynamicAlarmFiles.empty())
            alarms.useDynamicAlarmFile = false;
    }

    /// The names are all that a project file has of the records.
    void FollowZeroMeasurement()
    {
        const ZeroMeasurementSettings edited = std::exchange(m_edited.zeroMeasurement, m_now.zeroMeasurement);
        const std::vector<ZMInfo>& now = m_now.zeroMeasurement.records;
        int chosen = edited.selected;
        if (chosen == m_before.zeroMeasurement.selected)
            return;
        if (chosen >= 0 && chosen < std::ssize(edited.records) &&
            !std::ranges::equal(edited.records, now, {}, &ZMInfo::name, &ZMInfo::name)) {
            const auto found = std::ranges::find(now, edited.records[chosen].name, &ZMInfo::name);
            chosen = static_cast<int>(found - now.begin());
        }
        if (chosen < std::ssize(now))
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

/// Only other windows change them.
void FollowAnalyses(CProject& edited, const CProject& document)
{
    {
        const std::scoped_lock lock(document.history.lock);
        edited.settings.analyses = document.settings.analyses;
        edited.settings.reports = document.settings.reports;
    }
    if (const auto renumbering = FollowChannels(ChannelIds(document), edited))
        Connected<ResourceAnalyses>().RenumberAnalysisChannels(edited, *renumbering);
}

bool AreEqual(const ChannelGroup& a, const ChannelGroup& b)
{
    return a.name == b.name && a.members == b.members && std::ranges::equal(a.children, b.children, AreEqual);
}

/// Scripts may have changed them. Those that the user has edited here win.
void FollowGroups(const ConfigSession& session)
{
    CProject& edited = *session.editProject;
    const CProject& document = *session.document;
    const std::optional<ChannelGroup>& before = session.followed.groups;
    const std::optional<ChannelGroup>& now = document.settings.groups;
    if (!now || (before && AreEqual(*before, *now)) || edited.edit.changeMarks.Has(ChangeMark::GroupManager))
        return;
    edited.settings.groups = now;
    if (const auto renumbering = FollowChannels(ChannelIds(document), edited))
        ShiftGroupMembers(edited, document.channels.Count(), *renumbering);
}

} // namespace

void FollowSettings(ProjectSettings& edited, const ProjectSettings& before, const ProjectSettings& now)
{
    Follower(edited, before, now).FollowAll();
}

void FollowDocument(ConfigSession& session)
{
    if (!session.editingCopy)
        return;
    const ProjectSettings& now = session.document->settings;
    FollowSettings(session.editProject->settings, session.followed, now);
    session.editProject->settings.screens = ScreensOnChannelsOf(*session.editProject, *session.document);
    FollowAnalyses(*session.editProject, *session.document);
    FollowGroups(session);
    session.followed = now;
}
