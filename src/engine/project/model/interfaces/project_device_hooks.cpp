#include "engine/project/model/interfaces/project_device_hooks.h"

#include "common/connector.h"
#include "engine/hooks/remote_client.h"
#include "engine/project/model/project.h"
#include "engine/project/model/state/remote_state.h"

std::optional<bool> ProjectDeviceHooks::RemoteDigitalOutputState(const CProject& project, const QString& name)
{
    if (!project.IsRemoteView())
        return std::nullopt;
    return Connected<RemoteClient>().IsRemoteDigitalOutputSet(project.remote.serverConnection, name);
}
