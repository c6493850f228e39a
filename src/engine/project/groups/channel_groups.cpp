#include "engine/project/groups/channel_groups.h"

#include "common/connector.h"
#include "common/format.h"
#include "common/log/guarded.h"
#include "common/log/service_message.h"
#include "common/texts.h"
#include "engine/project/groups/texts.h"
#include "engine/project/model/project.h"

#include <algorithm>

namespace {

constexpr int NewNameLength = 25;
constexpr QChar PathSeparator = u'\t';

ChannelGroup MakeGroup(const QString& name)
{
    return {name.left(NewNameLength), QUuid::createUuid(), {}, {}};
}

ChannelGroup& RootOf(CProject& project)
{
    if (!project.settings.groups)
        project.settings.groups = MakeGroup(LoadResourceText(text::AllChannels));
    return *project.settings.groups;
}

template <class Group>
Group* FindChild(Group& parent, const QString& name, Qt::CaseSensitivity sensitivity = Qt::CaseSensitive)
{
    const auto found = std::ranges::find_if(
        parent.children, [&](const ChannelGroup& child) { return child.name.compare(name, sensitivity) == 0; });
    return found != parent.children.end() ? &*found : nullptr;
}

template <class Group>
Group* FindBelow(Group& root, const QStringList& names)
{
    Group* group = &root;
    for (auto name = names.begin(); group && name != names.end(); ++name)
        group = FindChild(*group, *name);
    return group;
}

ChannelGroup& FindOrCreateChild(ChannelGroup& parent, const QString& name)
{
    if (ChannelGroup* exact = FindChild(parent, name))
        return *exact;
    if (ChannelGroup* similar = FindChild(parent, name.left(NewNameLength), Qt::CaseInsensitive))
        return *similar;
    return parent.children.emplace_back(MakeGroup(name));
}

void AddMember(ChannelGroup& group, int position, int channelCount)
{
    group.members.resize(std::max(group.members.size(), BitBufferSize(channelCount)));
    if (position >= 0 && position < channelCount)
        SetBit(group.members, position);
}

/// Lists positions, each once, in the order in which they are met.
class MemberCollector {
public:
    explicit MemberCollector(int channelCount) : m_count(channelCount), m_listed(AllocBitBuffer(channelCount)) {}

    void AddMembers(const ChannelGroup& group)
    {
        for (const int position : BitsToIntList(group.members, m_count)) {
            if (!TestBit(m_listed, position))
                m_positions.push_back(position);
            SetBit(m_listed, position);
        }
    }

    /// Only the first subgroup is descended into, and the first one without members ends the level.
    void AddGroupSubtreeChannels(const ChannelGroup& parent)
    {
        if (parent.children.empty())
            return;
        AddGroupSubtreeChannels(parent.children.front());
        for (auto child = parent.children.begin(); child != parent.children.end() && !child->members.empty(); ++child)
            AddMembers(*child);
    }

    const std::vector<int>& Positions() const { return m_positions; }

private:
    int m_count;
    BitBuffer m_listed;
    std::vector<int> m_positions;
};

void RemapGroupBits(ChannelGroup& group, int oldCount, int newCount, const ChannelRenumbering& renumber)
{
    const std::vector<int> numbers = BitsToIntList(group.members, oldCount, 1);
    group.members = AllocBitBuffer(newCount);
    for (const int number : numbers) {
        if (const int changed = renumber(number); changed > 0)
            SetBit(group.members, changed - 1);
    }
}

} // namespace

bool HasChannelGroups(const CProject& project)
{
    const std::optional<ChannelGroup>& root = project.settings.groups;
    return root && (!root->children.empty() || !root->members.empty());
}

ChannelGroup* FindGroupByPath(CProject& project, const QString& path)
{
    if (!project.settings.groups || path.isEmpty())
        return nullptr;
    return FindBelow(*project.settings.groups, path.split(PathSeparator));
}

ChannelGroup& FindOrCreateGroup(CProject& project, const QString& path, ChannelGroup* parent)
{
    ChannelGroup* group = &RootOf(project);
    if (parent && !path.contains(PathSeparator))
        group = parent;
    for (const QString& name : path.split(PathSeparator))
        group = &FindOrCreateChild(*group, name);
    return *group;
}

bool SetGroupChannels(CProject& project, const QString& path, std::span<const int> positions)
{
    if (positions.empty())
        return false;
    if (ChannelGroup* group = path.isEmpty() ? &RootOf(project) : FindGroupByPath(project, path)) {
        for (const int position : positions)
            AddMember(*group, position, project.channels.Count());
    }
    return true;
}

std::vector<int> GetGroupChannels(const CProject& project, const QString& path)
{
    const std::optional<ChannelGroup>& root = project.settings.groups;
    const ChannelGroup* group = root ? FindBelow(*root, path.split(u'$', Qt::SkipEmptyParts)) : nullptr;
    if (!group)
        return {};
    MemberCollector collector(project.channels.Count());
    collector.AddMembers(*group);
    collector.AddGroupSubtreeChannels(*group);
    return collector.Positions();
}

std::optional<BitBuffer> SelectGroupChannels(CProject& project)
{
    std::optional<BitBuffer> chosen;
    const auto ask = [&] {
        BitBuffer selection = AllocBitBuffer(project.channels.Count(), true);
        if (!Connected<GroupDialogs>().SelectByGroups(project, selection))
            return;
        chosen = AllocBitBuffer(project.channels.Count());
        IntListToBits(BitsToIntList(selection, project.channels.Count()), *chosen);
    };
    if (!Guarded("CProject::SelectGroupChannels", ask))
        ServiceMessage(text::OperationFailed);
    return chosen;
}

void RemapGroupChannels(ChannelGroup& root, int oldCount, int newCount, const ChannelRenumbering& renumber)
{
    if (!root.members.empty())
        RemapGroupBits(root, oldCount, newCount, renumber);
    for (ChannelGroup& child : root.children)
        RemapGroupChannels(child, oldCount, newCount, renumber);
}
