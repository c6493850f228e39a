#include "drivers/opc_ua/opc_ua_tags.h"

#include "common/strings/string_lists.h"

#include <algorithm>
#include <map>

namespace {

/// Finds nodes whose path leads through several namespaces. A channel only knows that of the last name.
class NodeSearch {
public:
    explicit NodeSearch(opcua::Session& session) : m_session(session) {}

    /// Null when there is none, or more than one.
    opcua::NodeId Find(const OPCUAChannelInfo& channel)
    {
        std::vector<opcua::NodeId> found{opcua::ObjectsFolder};
        const QStringList names = SplitString(channel.tag, '\\');
        for (qsizetype level = 0; level < names.size(); ++level) {
            const bool isLast = level == names.size() - 1;
            std::vector<opcua::NodeId> next;
            for (const opcua::NodeId& node : found) {
                for (const opcua::Reference& child : ChildrenOf(node)) {
                    const bool fits = child.browseName.name == names[level] &&
                                      (!isLast || child.browseName.namespaceIndex == channel.namespaceIndex);
                    if (fits && std::ranges::find(next, child.node) == next.end())
                        next.push_back(child.node);
                }
            }
            found = std::move(next);
        }
        return found.size() == 1 && !names.isEmpty() ? found.front() : opcua::NodeId();
    }

private:
    const std::vector<opcua::Reference>& ChildrenOf(const opcua::NodeId& node)
    {
        const QString key = node.ToString();
        if (!m_children.contains(key))
            m_children[key] = opcua::Browse(m_session, {node}, opcua::HierarchicalReferences).front();
        return m_children[key];
    }

    opcua::Session& m_session;
    std::map<QString, std::vector<opcua::Reference>> m_children;
};

/// False when the server gave no answer.
bool Resolve(opcua::Session& session, OPCUAChannels& channels, const opcua::NodeId& referenceType,
             QStringList& unknownTags)
{
    std::vector<OPCUAChannelInfo*> open;
    std::vector<opcua::BrowsePath> paths;
    for (OPCUAChannelInfo& channel : channels) {
        if (!channel.nodeId.IsNull())
            continue;
        open.push_back(&channel);
        paths.push_back(
            {referenceType, static_cast<std::uint16_t>(channel.namespaceIndex), SplitString(channel.tag, '\\')});
    }
    if (open.empty())
        return true;
    const std::vector<opcua::NodeId> nodes = opcua::FindNodes(session, paths);
    if (nodes.empty())
        return false;
    NodeSearch search(session);
    for (std::size_t index = 0; index < open.size(); ++index) {
        open[index]->nodeId = nodes[index].IsNull() ? search.Find(*open[index]) : nodes[index];
        if (open[index]->nodeId.IsNull())
            unknownTags += open[index]->tag;
    }
    return true;
}

} // namespace

int PlaceOfNamespace(int index, const QStringList& before, QStringList& now)
{
    constexpr int OfServer = 1;
    if (index <= 0 || index >= before.size() || now.isEmpty())
        return index;
    const QString& uri = before[index];
    if (!now.contains(uri)) {
        // Another server, or one on a renamed computer, may have other names for the same.
        const bool isSameServer = now.value(OfServer) == before.value(OfServer);
        if (!isSameServer && index < now.size() && !before.contains(now[index]))
            return index;
        now += uri;
    }
    return static_cast<int>(now.indexOf(uri));
}

void FollowNamespaces(const QStringList& now, OPCUADeviceInfo& settings)
{
    if (now.isEmpty())
        return;
    const QStringList before = std::exchange(settings.namespaces, now);
    const auto placeOf = [&](int index) { return PlaceOfNamespace(index, before, settings.namespaces); };
    for (OPCUAChannels* channels : {&settings.readChannels, &settings.writeChannels}) {
        for (OPCUAChannelInfo& channel : *channels) {
            channel.nodeId.namespaceIndex = static_cast<std::uint16_t>(placeOf(channel.nodeId.namespaceIndex));
            channel.namespaceIndex = placeOf(channel.namespaceIndex);
        }
    }
}

std::optional<QStringList> ResolveTags(opcua::Session& session, OPCUADeviceInfo& settings)
{
    QStringList unknownTags;
    if (!Resolve(session, settings.readChannels, opcua::HierarchicalReferences, unknownTags) ||
        !Resolve(session, settings.writeChannels, opcua::References, unknownTags))
        return std::nullopt;
    return unknownTags;
}
