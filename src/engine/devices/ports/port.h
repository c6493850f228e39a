#pragma once

#include "common/flags.h"

#include <QByteArray>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <span>

/// How a device and its port are opened. The device layer hands its flags to the port unchanged.
enum class OpenFlag : std::uint32_t {
    /// The measurement's own way of opening. Device: not borrowed from a measurement, opened though blocked.
    /// Serial and network: polls never wait. GPIB: no message about a missing board.
    NonBlocking = 0x1,
    KeepLineSettings = 0x2, ///< Serial: speed and framing stay as they are.
    MarkOnly = 0x4,         ///< Device: counts as open without driver and port.
    KeepAlive = 0x8,        ///< Network.
    NoWait = 0x10,          ///< Network, with `NonBlocking`: look once whether the connect is through.
    Tls = 0x20,             ///< Network.
};
using OpenFlags = Flags<OpenFlag>;

/// Program-wide switches of the ports, set from the start-up options and the configuration. Any thread.
struct PortSwitches {
    std::atomic<bool> noPing = false;                ///< Every ping counts as answered.
    std::atomic<bool> gpibPause = false;             ///< Rest after each bus operation, for slow instruments.
    std::atomic<bool> unawaitedSerialWrites = false; ///< A serial write counts as done at once.
};
PortSwitches& ThePortSwitches();

/// What serial, GPIB and network ports have in common. Any thread, one at a time: the device layer arranges that.
class Port {
public:
    static constexpr char DefaultTerminator = '\n';
    static constexpr float DefaultTimeout = 1.0f;

    Port() = default;
    Port(const Port&) = delete;
    Port& operator=(const Port&) = delete;
    virtual ~Port() = default;

    virtual void Close() = 0;

    /// One line of at most `maxLength` bytes, its terminator included. Nothing when no reply came in time.
    virtual std::optional<QByteArray> ReadLine(int maxLength) = 0;
    /// Fills the buffer as far as bytes come in time and returns their number. 0 is a failure; drivers take a
    /// partial read for a success.
    virtual std::size_t ReadExact(std::span<std::uint8_t> buffer) = 0;
    /// Texts and binary data alike; no terminator is added.
    virtual bool Write(QByteArrayView data) = 0;

    /// Starts collecting input in the caller's buffer, which must be alive at every later `PollReceive`.
    virtual void SetReceiveBuffer(std::span<std::uint8_t> buffer);
    /// Adds what has arrived to that buffer and returns how many bytes it holds.
    virtual std::size_t PollReceive() = 0;
    /// Drops what has arrived, without waiting, and returns the number of bytes.
    virtual std::size_t DiscardInput() { return 0; }

    /// The time limit of reads, in seconds.
    virtual void SetTimeout(float seconds) { m_timeout = seconds; }
    float Timeout() const { return m_timeout; }
    void SetTerminator(char character) { m_terminator = character; }
    char Terminator() const { return m_terminator; }

    static std::chrono::milliseconds ToLimit(double seconds);

protected:
    static constexpr std::size_t DiscardChunk = 4096;
    /// A peer that never stops talking must not hold up the caller.
    static constexpr std::size_t MostDiscarded = 64 * DiscardChunk;

    std::span<std::uint8_t> m_rxBuffer;
    std::size_t m_rxCount = 0;

private:
    float m_timeout = DefaultTimeout;
    char m_terminator = DefaultTerminator;
};
