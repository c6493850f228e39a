#include "engine/project/model/state/remote_state.h"

#include "engine/project/model/project.h"

#include <algorithm>

void SetConnectInfo(CProject& project, const ProjectConnectInfo& info)
{
    std::scoped_lock lock(project.remote.lock);
    std::vector<ProjectConnectInfo>& connections = project.remote.connections;
    const auto existing = std::ranges::find(connections, info.clientId, &ProjectConnectInfo::clientId);
    if (existing != connections.end())
        *existing = info;
    else
        connections.push_back(info);
}

bool HasConnectedClients(const CProject& project)
{
    std::scoped_lock lock(project.remote.lock);
    return !project.remote.connections.empty();
}
