#include "platform/io/fixed_ports.h"

#include <map>
#include <mutex>

namespace platform {
namespace {

std::mutex movedMutex;
std::map<int, int> movedPorts;

} // namespace

int ActualPort(int port)
{
    const std::scoped_lock lock(movedMutex);
    const auto moved = movedPorts.find(port);
    return moved == movedPorts.end() ? port : moved->second;
}

MovedPort::MovedPort(int fixedPort, int actualPort) : m_fixedPort(fixedPort)
{
    const std::scoped_lock lock(movedMutex);
    movedPorts[fixedPort] = actualPort;
}

MovedPort::~MovedPort()
{
    const std::scoped_lock lock(movedMutex);
    movedPorts.erase(m_fixedPort);
}

} // namespace platform
