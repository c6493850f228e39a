#include "engine/devices/ports/network.h"

#include "common/format.h"
#include "common/log/log.h"
#include "engine/devices/ports/port.h"
#include "platform/io/hosts.h"
#include "platform/io/tcp_socket.h"
#include "platform/io/udp_socket.h"
#include "platform/process.h"

#include <QDeadlineTimer>

#include <algorithm>
#include <array>

using namespace std::chrono_literals;

namespace {

constexpr auto UdpReplyLimit = 2s;
constexpr auto LingerLimit = 2s;

std::atomic<bool> pingMade = false;

std::optional<QByteArray> AskByDatagram(const QString& address, int port, QByteArrayView request)
{
    platform::UdpSocket socket;
    const auto reply = socket.Send(address, port, request) ? socket.Receive(UdpReplyLimit) : std::nullopt;
    return reply ? std::optional(reply->data) : std::nullopt;
}

} // namespace

std::optional<QByteArray> UdpRequest(const QString& address, int port, QByteArrayView request, int replyLength)
{
    const auto reply = AskByDatagram(address, port, request);
    return reply ? std::optional(reply->left(replyLength)) : std::nullopt;
}

bool UdpExchange(const QString& address, int port, QByteArray& data)
{
    const auto reply = AskByDatagram(address, port, data);
    if (!reply || reply->size() != data.size())
        return false;
    data = *reply;
    return true;
}

void LingeringClose(platform::TcpSocket& socket)
{
    socket.ShutdownSending();
    std::array<std::uint8_t, 200> discarded;
    const QDeadlineTimer deadline(LingerLimit);
    while (!deadline.hasExpired() && socket.Read(discarded, 10ms).has_value()) {
    }
    socket.Close();
}

QString ResolveHostAddress(const QString& name)
{
    const bool isDotted = std::ranges::all_of(name, [](QChar c) { return c == u'.' || (c >= u'0' && c <= u'9'); });
    return isDotted ? name : LookupHostAddress(name).value_or(QString());
}

std::optional<QString> LookupHostAddress(const QString& name)
{
    const QStringList addresses = platform::HostAddresses(name);
    return addresses.isEmpty() ? std::nullopt : std::optional(addresses.first());
}

QStringList GetLocalIpAddresses()
{
    QStringList addresses;
    for (const platform::NetworkAdapter& adapter : platform::ListNetworkAdapters())
        addresses += adapter.ipAddresses;
    return addresses.isEmpty() ? QStringList{"127.0.0.1"} : addresses;
}

QString GetLocalHostName()
{
    return platform::ComputerName();
}

bool Ping(const QString& host, double timeoutSeconds, int servicePort)
{
    if (ThePortSwitches().noPing)
        return true;
    const QString address = ResolveHostAddress(host);
    if (address.isEmpty())
        return false;
    const bool answered = platform::PingAddress(address, Port::ToLimit(timeoutSeconds), servicePort);
    pingMade = true;
    WriteTrace(Format("Ping: %s -> %s    Used timeout: %1.1fs", host, answered ? "OK" : "Timeout", timeoutSeconds));
    return answered;
}

bool WasPingMade()
{
    return pingMade;
}
