#pragma once

#include "platform/io/tcp_socket.h"

#include <memory>

class CProject;
class ZServConnectionInfo;
class ZServModule;

/// Answers a client's requests and sends it its data, until it goes or is closed.
void ZServConnectionThread(ZServModule& server, const std::shared_ptr<ZServConnectionInfo>& client,
                           platform::TcpSocket socket);

// What a client leaves behind.
void RemoveWatcher(CProject& project, int clientId);
void ReturnDevices(ZServConnectionInfo& client);
