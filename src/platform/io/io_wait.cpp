#include "platform/io/io_wait.h"

#include "platform/wait_turns.h"

#include <QRegularExpression>

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <limits>
#include <poll.h>
#include <sys/socket.h>

namespace platform {

std::chrono::milliseconds Deadline::Remaining() const
{
    using std::chrono::milliseconds;
    return std::clamp(std::chrono::ceil<milliseconds>(m_end - std::chrono::steady_clock::now()), milliseconds(0),
                      milliseconds(std::numeric_limits<int>::max()));
}

bool Deadline::Wait(int fd, short events) const
{
    pollfd request{fd, events, 0};
    while (true) {
        const auto left = Remaining();
        const auto turn = HasWaitTurn() ? std::min(left, WaitTurnInterval) : left;
        const int ready = poll(&request, 1, static_cast<int>(turn.count()));
        if (ready > 0 || (ready < 0 && errno != EINTR))
            return ready > 0;
        if (left.count() == 0 || !TakeWaitTurn())
            return false;
    }
}

bool WouldBlock()
{
    return errno == EAGAIN || errno == EINTR;
}

QString DecimalAddress(const QString& address)
{
    static const QRegularExpression dotted("^[0-9.]*$");
    static const QRegularExpression leadingZeros("\\b0+(?=[0-9])");
    return dotted.match(address).hasMatch() ? QString(address).remove(leadingZeros) : address;
}

std::optional<sockaddr_in> SocketAddress(const QString& address, int port)
{
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = htons(static_cast<std::uint16_t>(port));
    if (port < 0 || port > std::numeric_limits<std::uint16_t>::max() ||
        inet_aton(DecimalAddress(address).toLatin1().constData(), &result.sin_addr) == 0)
        return std::nullopt;
    return result;
}

QString DottedAddress(const sockaddr_in& address)
{
    char text[INET_ADDRSTRLEN] = {};
    inet_ntop(AF_INET, &address.sin_addr, text, sizeof text);
    return QString::fromLatin1(text);
}

bool BindSocket(int fd, const QString& address, int port)
{
    const auto local = SocketAddress(address.isEmpty() ? QStringLiteral("0.0.0.0") : address, port);
    return local && bind(fd, reinterpret_cast<const sockaddr*>(&*local), sizeof *local) == 0;
}

int LocalPort(int fd)
{
    sockaddr_in local{};
    socklen_t size = sizeof local;
    return getsockname(fd, reinterpret_cast<sockaddr*>(&local), &size) == 0 ? ntohs(local.sin_port) : 0;
}

void SetSocketOption(int fd, int level, int option, int value)
{
    setsockopt(fd, level, option, &value, sizeof value);
}

} // namespace platform
