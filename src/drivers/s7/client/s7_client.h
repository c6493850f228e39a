#pragma once

#include "common/time/time_value.h"
#include "platform/io/tcp_socket.h"

#include <QByteArray>

#include <chrono>
#include <optional>
#include <span>
#include <stop_token>
#include <vector>

namespace s7 {

/// The memory of a PLC, by the codes of the protocol.
enum class Area : std::uint8_t {
    Inputs = 0x81,
    Outputs = 0x82,
    Flags = 0x83,
    DataBlock = 0x84
};

/// Some bytes of the PLC's memory.
struct Place {
    Area area = Area::Flags;
    int block = 0; ///< The number of the data block.
    int address = 0;
    int length = 1;
};

struct WriteItem {
    Place place;
    QByteArray bytes;            ///< As the PLC stores them: the highest byte first.
    std::optional<int> bit = {}; ///< Only that bit of the byte changes; `bytes` is 0 or 1.
};

/// What the PLC says of one item.
enum class ItemResult : std::uint8_t {
    AccessDenied = 0x03,
    OutOfRange = 0x05,
    WrongType = 0x06,
    TypeMismatch = 0x07,
    Missing = 0x0A,
    Done = 0xFF
};

QString ToText(ItemResult result);

struct ConnectOptions {
    QString host;
    QString ownAddress = {};               ///< Of the own adapter; empty for any.
    int slot = 2;                          ///< Of the CPU, in rack 0.
    std::chrono::milliseconds limit{5000}; ///< For the connection and for each answer.
};

/// A client for S7 PLCs over ISO-on-TCP (RFC 1006). Each call waits for the PLC, and gives up soon after `stop` is
/// requested. One thread.
class Client {
public:
    static constexpr int Port = 102;

    explicit Client(std::stop_token stop = {}) : m_stop(std::move(stop)) {}

    bool Connect(const ConnectOptions& options);
    /// False once the PLC has ended the connection or has not kept to the protocol.
    bool IsConnected() const { return m_socket.IsOpen(); }
    void Close() { m_socket.Close(); }

    // False when the PLC does not answer as it should; `Error` then tells why. Each item has a result of its own.
    /// Puts the bytes of all places into `bytes`, one place after another.
    bool Read(std::span<const Place> places, std::vector<std::uint8_t>& bytes, std::vector<ItemResult>& results);
    bool Write(std::span<const WriteItem> items, std::vector<ItemResult>& results);

    /// The serial number. S7-300 and S7-400 only.
    std::optional<QString> ReadSerialNumber();
    /// S7-300 and S7-400 only.
    bool SetClock(const TimeFields& time);

    const QString& Error() const { return m_error; }

private:
    using Clock = std::chrono::steady_clock;

    enum class Kind : std::uint8_t {
        Job = 0x01,
        Reply = 0x03,
        UserData = 0x07
    };

    struct Message {
        QByteArray parameters;
        QByteArray data;
    };

    /// As much of a place as fits into one message.
    struct Piece {
        std::size_t item;
        Place place;
        std::size_t target; ///< Where it goes in the bytes.
    };

    bool OpenSocket(const ConnectOptions& options);
    bool ConnectTransport(int slot);
    bool AgreeOnLength();
    std::optional<Message> Exchange(Kind kind, const QByteArray& parameters, const QByteArray& data = {});
    std::optional<Message> ExchangeUserData(const QByteArray& parameters, const QByteArray& data);
    bool Send(const QByteArray& message);
    std::optional<QByteArray> ReceivePacket(Clock::time_point end);
    std::optional<QByteArray> ReceiveMessage(Clock::time_point end);
    std::vector<Piece> Divide(std::span<const Place> places, std::vector<ItemResult>& results) const;
    std::size_t CountFitting(std::span<const Piece> pieces) const;
    bool ReadPieces(std::span<const Piece> pieces, std::vector<std::uint8_t>& bytes, std::vector<ItemResult>& results);
    bool WriteItems(std::span<const WriteItem> items, std::span<ItemResult> results);
    bool Fail(const QString& reason);
    /// The connection is of no more use.
    bool Break(const QString& reason);

    const std::stop_token m_stop;
    platform::TcpSocket m_socket;
    std::chrono::milliseconds m_limit{};
    QByteArray m_received;
    std::uint16_t m_reference = 0;
    int m_longestMessage = 0;
    QString m_error;
};

} // namespace s7
