#include "app/core/network_servers.h"

#include "common/connector.h"
#include "engine/hooks/external_control.h"
#include "engine/hooks/remote_server.h"
#include "engine/hooks/web_notifications.h"
#include "engine/settings/program/settings.h"

void StartNetworkServers()
{
    if (Settings()->ecs.active)
        Connected<ExternalControlServer>().Start();
    if (Settings()->web.active)
        Connected<WebNotifications>().StartWebServer();
    Connected<RemoteServer>().StartListener();
}

void StopNetworkServers()
{
    Connected<WebNotifications>().StopWebServer();
    Connected<RemoteServer>().StopListener();
    Connected<ExternalControlServer>().Stop();
}
