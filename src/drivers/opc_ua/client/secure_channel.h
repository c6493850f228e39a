#pragma once

#include "drivers/opc_ua/client/services.h"
#include "platform/io/tcp_socket.h"

#include <atomic>
#include <chrono>
#include <stop_token>

namespace opcua {

using Clock = std::chrono::steady_clock;

struct Message {
    std::uint32_t requestId = 0; ///< 0: there is none.
    StatusCode fault = Good;     ///< Why the server broke the message off.
    QByteArray body = {};
};

/// A connection to a server with the security mode None: cuts messages into chunks, joins those of the server, and
/// renews its token. One thread may receive while another does all the rest.
class SecureChannel {
public:
    /// Of one message from a server.
    static constexpr int MostMessageBytes = 16 * 1024 * 1024;
    /// Callers number their requests from the next one on.
    static constexpr std::uint32_t OwnRequestId = 1;

    /// Once. `url` is "opc.tcp://host:4840/path". Waits for the server, at each step for `limit`.
    StatusCode Open(const QString& url, std::chrono::milliseconds limit, const std::stop_token& stop = {});
    StatusCode Send(const Request& request, std::uint32_t requestId, const NodeId& authenticationToken = {});
    /// The next message; none after that time, or when a chunk was for the channel itself. Nothing when the connection
    /// has ended or the server sent nonsense.
    std::optional<Message> Receive(std::chrono::milliseconds limit);
    /// Sends a request and waits for its reply, while nobody else receives.
    Reply Exchange(const Request& request, std::uint32_t requestId, const NodeId& authenticationToken,
                   std::chrono::milliseconds limit, const std::stop_token& stop = {});

    Clock::time_point RenewalTime() const { return m_renewalTime; }
    /// Asks for a new token when it is time. `Receive` takes it over.
    StatusCode RenewIfDue();
    /// Takes leave of the server.
    void Close();

private:
    enum class TokenRequest : std::uint32_t {
        Issue = 0,
        Renew = 1
    };

    StatusCode Connect(const QString& host, int port, const std::stop_token& stop);
    StatusCode SendHello(const QString& url);
    StatusCode SendTokenRequest(TokenRequest kind);
    StatusCode SendChunks(const char* type, const QByteArray& header, std::uint32_t requestId, QByteArrayView body);
    QByteArray ChannelHeader() const;
    StatusCode EndReason() const;

    /// Nothing when the bytes are no chunk; 0 while its length has not come.
    std::optional<qsizetype> ChunkSize() const;
    bool TakeChunk(QByteArrayView chunk, Message& complete);
    bool TakeAcknowledge(Decoder& chunk);
    bool TakeToken(Decoder& chunk);
    bool TakePart(Decoder& chunk, char finality, Message& complete);

    platform::TcpSocket m_socket;
    std::chrono::milliseconds m_limit{};
    std::uint32_t m_sequenceNumber = 0;
    std::uint32_t m_chunkSize = 0; ///< That the server takes.
    std::uint32_t m_mostBytes = 0; ///< 0: no limit.
    std::uint32_t m_mostChunks = 0;

    std::atomic<std::uint32_t> m_channelId = 0;
    std::atomic<std::uint32_t> m_tokenId = 0;
    std::atomic<Clock::time_point> m_renewalTime = Clock::time_point::max();
    std::atomic<StatusCode> m_error = Good; ///< That the server gave for ending the connection.

    QByteArray m_input;
    std::uint32_t m_partRequest = 0;
    QByteArray m_part; ///< Of the message whose chunks are coming in.
};

} // namespace opcua
