#include "features/explorer/ui/server_trees.h"

#include "common/connector.h"
#include "engine/hooks/remote_client.h"
#include "engine/settings/program/settings.h"

namespace {

void MoveBelow(const QString& rootPath, PVTreeItemInfo& entry)
{
    if (const qsizetype rootEnd = entry.path.indexOf(TreePathSeparator); rootEnd >= 0)
        entry.path.replace(0, rootEnd, rootPath);
    if (entry.kind != PVNodeKind::Project)
        return;
    entry.rootId = ServerProjectsRootId;
    if (entry.parentId == StandardRootId)
        entry.parentId = ServerProjectsRootId;
}

} // namespace

std::vector<int> ConnectedServers()
{
    std::vector<int> servers;
    for (int connection = 0; connection <= LocalServiceConnection; ++connection) {
        if (Connected<RemoteClient>().IsServerConnected(connection))
            servers.push_back(connection);
    }
    return servers;
}

ServerTrees LoadServerProjectTrees(const QString& rootCaption)
{
    const std::vector<int> servers = ConnectedServers();
    const auto isRemote = [](int connection) { return connection != LocalServiceConnection; };
    const bool several = std::ranges::count_if(servers, isRemote) > 1;
    ServerTrees trees;
    for (const int server : servers) {
        ProjectTreeSettings tree;
        tree.Parse(Connected<RemoteClient>()
                       .ZClientSendCommand(server, ZSERV_CMD_GET_PROJECT_TREE_SETTINGS, {.extra = -1})
                       .value_or(QByteArray()),
                   true);
        QString rootPath = rootCaption;
        if (several && isRemote(server))
            rootPath += TreePathSeparator + Settings()->remote.connections[server].computer;
        for (PVTreeItemInfo& entry : tree.entries)
            MoveBelow(rootPath, entry);
        trees[server] = std::move(tree.entries);
    }
    return trees;
}
