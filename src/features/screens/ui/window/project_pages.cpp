#include "features/screens/ui/window/project_pages.h"

#include "common/connector.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/dataops/data_operations.h"
#include "engine/project/model/channels/project_channels.h"
#include "engine/project/model/project.h"
#include "engine/project/runtime/status_window_alarms.h"
#include "features/screens/ui/window/item_commands.h"
#include "features/screens/ui/window/item_windows.h"

namespace {

StatusItemLink::Kind LinkKindOf(SWItemType type)
{
    if (type == SWItemType::Led)
        return StatusItemLink::Kind::Led;
    return type == SWItemType::MultiBitmap || type == SWItemType::Video ? StatusItemLink::Kind::Value
                                                                        : StatusItemLink::Kind::Other;
}

/// The commands of all lists that follow channels of one project. An item's id is its place among them.
class LinkedCommands : public StatusWindowPage {
public:
    LinkedCommands(StatusWindowBar& bar, const CProject& project) : m_bar(bar), m_project(project)
    {
        for (SWCmdArrayInfo& list : bar.Lists()) {
            for (SWCommandInfo& command : list.commands) {
                if (command.link.channel != 0 && command.link.project.lock().get() == &project)
                    entries.push_back({list, command});
            }
        }
    }

    std::vector<StatusItemLink> Links() override
    {
        std::vector<StatusItemLink> links;
        links.reserve(entries.size());
        for (const auto& [list, command] : entries) {
            const SWProjectLinkInfo& link = command.link;
            links.push_back({static_cast<int>(links.size()), LinkKindOf(command.type), link.channel, link.alarmLevel,
                             link.channels, link.idleColor});
        }
        return links;
    }

    void SetItemColor(int itemId, Color color) override
    {
        const auto& [list, command] = entries[itemId];
        if (Follows(list))
            command.color = color;
    }

    void RefreshItemValue(int itemId, const Channel& channel, std::optional<bool> inAlarm) override
    {
        const auto& [list, command] = entries[itemId];
        if (Follows(list))
            m_bar.UpdateCommandFromChannel(list, command, m_project, channel, std::optional<float>(inAlarm));
    }

    bool NeedsRedraw() override { return m_bar.RefreshValues(); }
    void Redraw() override { m_bar.Repaint(); }

    struct Entry {
        SWCmdArrayInfo& list;
        SWCommandInfo& command;
    };
    std::vector<Entry> entries;

private:
    /// After the measurement, its last values would pass for new ones. What scripts draw is their own affair.
    bool Follows(const SWCmdArrayInfo& list) const
    {
        return list.kind == SWListKind::Script || IsRunningAnywhere(m_project);
    }

    StatusWindowBar& m_bar;
    const CProject& m_project;
};

/// What scripts have linked, among the items that they have drawn. Without its channel an item goes.
void FollowLinkedChannels(StatusWindowBar& bar, CProject& project)
{
    for (SWCmdArrayInfo& list : bar.Lists()) {
        for (SWCommandInfo& command : list.commands) {
            SWProjectLinkInfo& link = command.link;
            if (link.channelId == 0 || link.project.lock().get() != &project)
                continue;
            const Channel* channel = FindChannelById(project, link.channelId);
            link.channel = channel ? channel->number : 0;
        }
        std::erase_if(list.commands, [](const SWCommandInfo& command) {
            return command.link.channelId != 0 && command.link.channel == 0;
        });
    }
}

/// A slider is known by what it writes to, since others may be added, removed or moved around it.
struct SliderPosition {
    std::vector<SWActionInfo> actions;
    float value = 0;
};

std::vector<SliderPosition> SliderPositionsOf(const SWCmdArrayInfo& list)
{
    std::vector<SliderPosition> positions;
    for (const SWCommandInfo& command : list.commands) {
        if (const auto* slider = dynamic_cast<SWSlider*>(command.window.get()))
            positions.push_back({command.actions, slider->ScaledValue()});
    }
    return positions;
}

void RestoreSliders(const SWCmdArrayInfo& list, std::vector<SliderPosition> positions)
{
    for (const SWCommandInfo& command : list.commands) {
        auto* slider = dynamic_cast<SWSlider*>(command.window.get());
        const auto earlier = std::ranges::find(positions, command.actions, &SliderPosition::actions);
        if (!slider || earlier == positions.end())
            continue;
        const QSignalBlocker quiet(slider);
        slider->SetScaledValue(earlier->value);
        positions.erase(earlier);
    }
}

} // namespace

SWCmdArrayInfo* ProjectPages::ListOf(const CProject& project)
{
    const auto found = m_handles.find(&project);
    return found != m_handles.end() ? m_bar.FindCommandList(found->second) : nullptr;
}

void ProjectPages::Build(SWCmdArrayInfo& list, CProject& project)
{
    project.views.screensChanged = false;
    list.commands.clear();
    m_bar.SetPages(list, project.settings.screens.pages, false);
    ItemCommandBuilder builder(m_bar, project, false);
    for (const SWItemInfo& item : project.settings.screens.items)
        builder.BuildStatusWindowItem(list, item);
}

void ProjectPages::OpenStatusBarLinks(CProject& project)
{
    if (project.settings.origin == ProjectOrigin::BatchFile || project.settings.screens.items.empty())
        return;
    if (project.IsRemoteView())
        Connected<RemoteClient>().EnsureRemoteProjectSurveillance(project);
    if (ListOf(project)) {
        RefreshStatusBarItems(project);
    } else {
        m_bar.Open();
        RemoveStatusBarLinks(project);
        SWCmdArrayInfo& list = m_bar.AddCommandList(SWListKind::Project);
        m_handles[&project] = list.handle;
        list.owner = project.weak_from_this();
        Build(list, project);
        const auto first = std::ranges::find(list.pages, 0, &SWPageInfo::tabPosition);
        list.currentPage = first != list.pages.end() ? static_cast<int>(first - list.pages.begin()) : 0;
        m_bar.AddProjectTab(list, project.Name());
    }
    // Somebody who only looks in from afar must not set the plant back.
    if (const SWCmdArrayInfo* list = ListOf(project); list && !project.IsRemoteView())
        m_bar.ApplyListSliders(*list);
    m_bar.Redraw();
}

/// A script may have closed the bar, and all pages with it.
bool ProjectPages::HasPage(const CProject& project) const
{
    const auto found = m_handles.find(&project);
    return found != m_handles.end() && !m_bar.HasClosedSince(found->second);
}

void ProjectPages::RemoveStatusBarLinks(CProject& project)
{
    const bool hadPage = HasPage(project);
    const auto entry = m_handles.extract(&project);
    if (entry.empty())
        return;
    m_bar.RemoveCommandList(entry.mapped());
    m_bar.RemoveProjectTab(entry.mapped());
    if (hadPage)
        m_bar.Close();
}

void ProjectPages::RefreshStatusBarItems(CProject& project)
{
    if (project.settings.screens.items.empty())
        RemoveStatusBarLinks(project);
    if (SWCmdArrayInfo* list = ListOf(project)) {
        std::vector<SliderPosition> positions = SliderPositionsOf(*list);
        Build(*list, project);
        RestoreSliders(*list, std::move(positions));
        m_bar.SelectPage(*list, list->currentPage);
    }
    FollowLinkedChannels(m_bar, project);
    const LinkedCommands linked(m_bar, project);
    for (const auto& [list, command] : linked.entries) {
        const std::scoped_lock lock(project.history.lock);
        if (const Channel* channel = project.channels.Find(command.link.channel))
            command.FollowScale(project, *channel);
    }
    if (project.IsMeasuring() && project.run.scanCount > 0)
        UpdateStatusWindowLinks(project, true);
}

void ProjectPages::UpdateStatusWindowLinks(CProject& project, bool forced)
{
    if (const SWCmdArrayInfo* list = ListOf(project); !forced && !(list && m_bar.IsShown(*list)))
        return;
    LinkedCommands linked(m_bar, project);
    UpdateStatusWindowAlarms(project, linked);
}
