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

void FollowNamespaces(const QStringList& now, OPCUADeviceInfo& settings)
{
    if (now.isEmpty())
        return;
    const QStringList before = std::exchange(settings.namespaces, now);
    const auto placeOf = [&](int index) {
        return index > 0 && index < before.size() ? static_cast<int>(now.indexOf(before[index])) : index;
    };
    for (OPCUAChannels* channels : {&settings.readChannels, &settings.writeChannels}) {
        for (OPCUAChannelInfo& channel : *channels) {
            const int ofNode = placeOf(channel.nodeId.namespaceIndex);
            if (ofNode >= 0)
                channel.nodeId.namespaceIndex = static_cast<std::uint16_t>(ofNode);
            else if (!channel.tag.isEmpty())
                channel.nodeId = {};
            if (const int ofNames = placeOf(channel.namespaceIndex); ofNames >= 0)
                channel.namespaceIndex = ofNames;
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
