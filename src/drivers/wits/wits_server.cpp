#include "drivers/wits/wits_server.h"

#include "common/format.h"
#include "common/log/log.h"
#include "common/system/program_state.h"

#include <array>

using namespace std::chrono_literals;

namespace {

constexpr auto PassLength = 10ms;
constexpr auto ListenPause = 200ms;
constexpr auto SendLimit = 1s;
constexpr std::size_t MostConnections = 20;
constexpr std::size_t ReceiveSize = 1024;
constexpr qsizetype LongestUnsentText = 10000;
constexpr QByteArrayView RecordEndLine = "!!\r\n";

} // namespace

WITSServer::WITSServer(int port) : m_port(port)
{
    if (!UpdateListener() && !IsServiceClient())
        WriteLogLine(Format("WITS-ServerThread: port %d cannot be opened", port));
    m_thread = std::jthread([this](const std::stop_token& stop) { Run(stop); });
}

void WITSServer::Send(const QByteArray& text)
{
    const std::scoped_lock lock(m_sendMutex);
    m_sendText += text;
    if (m_sendText.size() <= LongestUnsentText)
        return;
    const qsizetype end = m_sendText.indexOf(RecordEndLine, m_sendText.size() - LongestUnsentText);
    m_sendText.remove(0, end < 0 ? 0 : end + RecordEndLine.size());
}

/// False while the port belongs to the service or, for a while perhaps, to another program.
bool WITSServer::UpdateListener()
{
    if (IsServiceClient())
        m_listener.Close();
    return m_listener.IsListening() || (!IsServiceClient() && m_listener.Listen({}, m_port));
}

void WITSServer::Run(const std::stop_token& stop)
{
    std::vector<Connection> connections;
    while (!stop.stop_requested()) {
        if (!UpdateListener()) {
            connections.clear();
            std::this_thread::sleep_for(ListenPause);
            continue;
        }
        std::optional<platform::TcpSocket> socket = m_listener.Accept(PassLength);
        if (socket && connections.size() < MostConnections) {
            socket->SetKeepAlive();
            connections.push_back({std::move(*socket)});
        }
        std::erase_if(connections, [this](Connection& connection) { return !Serve(connection); });
    }
}

bool WITSServer::Serve(Connection& connection)
{
    std::array<std::uint8_t, ReceiveSize> buffer;
    const std::optional<std::size_t> count = connection.socket.Read(buffer, 0ms);
    if (!count)
        return false;
    if (*count > 0)
        received.Append(connection.lines.Take({buffer.data(), static_cast<qsizetype>(*count)}));
    return SendPendingText(connection.socket);
}

/// A text that goes out only in part ends the connection, and the next one gets it whole.
bool WITSServer::SendPendingText(platform::TcpSocket& socket)
{
    QByteArray text;
    {
        const std::scoped_lock lock(m_sendMutex);
        text.swap(m_sendText);
    }
    if (text.isEmpty() || socket.Write(text, SendLimit) == static_cast<std::size_t>(text.size()))
        return true;
    const std::scoped_lock lock(m_sendMutex);
    m_sendText.prepend(text);
    return false;
}
