#include "drivers/opc_ua/opc_ua_tags.h"

#include "common/strings/string_lists.h"

namespace {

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
    for (std::size_t index = 0; index < open.size(); ++index) {
        open[index]->nodeId = nodes[index];
        if (nodes[index].IsNull())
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
