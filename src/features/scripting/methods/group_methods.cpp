#include "features/scripting/methods/methods.h"

#include "common/strings/number_lists.h"
#include "engine/project/groups/channel_groups.h"
#include "engine/project/model/project.h"

namespace {

/// A group of the script project, which scripts name by a handle.
struct HeldGroup {
    const ChannelGroup* group;
    const ChannelGroup* next; ///< sibling
};

/// The addresses behind the handles. They are only compared with those of the tree, never followed.
std::vector<const ChannelGroup*> handedOut;

int HandleOf(const ChannelGroup* group)
{
    if (!group)
        return 0;
    AddUniquePointer(handedOut, group);
    return static_cast<int>(std::ranges::find(handedOut, group) - handedOut.begin()) + 1;
}

std::optional<HeldGroup> FindGroup(HeldGroup from, const ChannelGroup* wanted)
{
    if (from.group == wanted)
        return from;
    const std::list<ChannelGroup>& children = from.group->children;
    for (auto child = children.begin(); child != children.end(); ++child) {
        const auto next = std::next(child);
        if (const auto found = FindGroup({&*child, next == children.end() ? nullptr : &*next}, wanted))
            return found;
    }
    return std::nullopt;
}

} // namespace

template <>
struct ScriptParameter<HeldGroup> {
    static constexpr int Arguments = 1;
    static std::optional<HeldGroup> Read(ScriptCall& call)
    {
        const int handle = call.Next<int>();
        const CProject* project = call.Project();
        if (!project || !project->settings.groups || handle < 1 || handle > std::ssize(handedOut))
            return std::nullopt;
        return FindGroup({&*project->settings.groups, nullptr}, handedOut[handle - 1]);
    }
};

namespace script {

namespace {

int GMGetRootGroup(CProject& project)
{
    return project.settings.groups ? HandleOf(&*project.settings.groups) : 0;
}

int GMGetChildGroup(HeldGroup held)
{
    return held.group->children.empty() ? 0 : HandleOf(&held.group->children.front());
}

int GMGetNextGroup(HeldGroup held)
{
    return HandleOf(held.next);
}

QString GMGetGroupName(HeldGroup held)
{
    return held.group->name;
}

vbs::Value GMGetGroupChannels(CProject& project, HeldGroup held, int)
{
    std::vector<int> numbers;
    for (const Channel& channel : project.channels) {
        if (TestBit(held.group->members, channel.number - 1))
            numbers.push_back(channel.number);
    }
    return ScriptArray(numbers);
}

/// Creates the levels that are missing, and gives the path as the tree spells it.
QString MakeGroups(CProject& project, const QString& path)
{
    QStringList names;
    ChannelGroup* group = nullptr;
    for (const QString& name : path.split('\\', Qt::SkipEmptyParts)) {
        group = &FindOrCreateGroup(project, name, group);
        names += group->name;
    }
    return names.join('\t');
}

bool GMAddGroup(CProject& project, const QString& path)
{
    MakeGroups(project, path);
    return !path.isEmpty();
}

bool GMAddChannels(CProject& project, const QString& path, const QString& channels)
{
    const std::vector<int> positions = ParseIntList(channels, -1, project.channels.Count() - 1);
    return !positions.empty() && SetGroupChannels(project, MakeGroups(project, path), positions);
}

constexpr ScriptMethod Table[] = {
    SCRIPT_METHOD(GMGetRootGroup), SCRIPT_METHOD(GMGetChildGroup),    SCRIPT_METHOD(GMGetNextGroup),
    SCRIPT_METHOD(GMGetGroupName), SCRIPT_METHOD(GMGetGroupChannels), SCRIPT_METHOD(GMAddGroup),
    SCRIPT_METHOD(GMAddChannels),
};

} // namespace

ScriptMethods GroupMethods()
{
    return Table;
}

} // namespace script
