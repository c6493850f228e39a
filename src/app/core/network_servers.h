#pragma once

// The servers that listen for outside clients: web, remote link and external control. The desktop program and its
// service want the same ports, so only one of the two may have them. GUI thread.

/// Those that the settings ask for.
void StartNetworkServers();
void StopNetworkServers();
