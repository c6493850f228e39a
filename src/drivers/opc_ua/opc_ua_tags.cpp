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

std::optional<QStringList> ResolveTags(opcua::Session& session, OPCUADeviceInfo& settings)
{
    QStringList unknownTags;
    if (!Resolve(session, settings.readChannels, opcua::HierarchicalReferences, unknownTags) ||
        !Resolve(session, settings.writeChannels, opcua::References, unknownTags))
        return std::nullopt;
    return unknownTags;
}
