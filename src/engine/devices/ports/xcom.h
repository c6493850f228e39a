#pragma once

#include "engine/devices/ports/port.h"
#include "platform/io/serial_line.h"

#include <memory>

/// A COM port, shared by all devices on it. Its settings survive closing.
class XCom final : public Port {
public:
    explicit XCom(int comNumber = 0) : m_comNumber(comNumber) {}

    /// Takes effect at the next `Open`.
    void Configure(const LineSettings& settings) { m_settings = settings; }
    const LineSettings& Settings() const { return m_settings; }
    int ComNumber() const { return m_comNumber; }

    /// False when it is open already, or cannot be opened (the last device error says so). A line that is handed in,
    /// such as a modem call's, is used in place of the port's own, without blocking, and is not closed here.
    bool Open(OpenFlags flags, std::shared_ptr<platform::SerialLine> line = {});
    /// An open port goes on with another line.
    void Attach(std::shared_ptr<platform::SerialLine> line);
    void Close() override;
    bool IsOpen() const { return m_line != nullptr; }
    /// An open port goes on as if it had been opened `NonBlocking`: the measurement has come to share it.
    void MakeNonBlocking() { m_nonBlocking = true; }

    /// Opened `NonBlocking`, the limit holds for the whole line, a line cut short by it counts and an empty line does
    /// not. Otherwise the limit holds for each byte and a line cut short is a failure.
    std::optional<QByteArray> ReadLine(int maxLength) override;
    std::optional<std::uint8_t> ReadByte();
    std::size_t ReadExact(std::span<std::uint8_t> buffer) override;

    /// With a limit of one second. A write finds an adapter again that was pulled out and put back.
    bool Write(QByteArrayView data) override;
    bool Write(QByteArrayView data, float seconds);
    bool WriteByte(std::uint8_t byte, float seconds);

    /// 0 when closed or after a line error. Unless opened `NonBlocking`, it waits for the buffer to fill.
    std::size_t PollReceive() override;
    std::size_t DiscardInput() override;
    std::size_t BytesWaiting() const;
    /// See `XNet::InputDescriptor`.
    int InputDescriptor() const { return m_line && m_rxCount == 0 ? m_line->Descriptor() : -1; }

private:
    std::optional<std::size_t> Fill(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit);
    std::chrono::milliseconds BlockingLimit(std::size_t bytes) const;
    bool CheckLine();
    bool ReopenGoneLine();

    int m_comNumber;
    LineSettings m_settings;
    std::shared_ptr<platform::SerialLine> m_line;
    bool m_ownsLine = false;
    std::atomic<bool> m_nonBlocking = false;
    bool m_keepsLineSettings = false;
};

inline constexpr int ComPortCount = 100;

/// The port COM1 to COM100; null for any other number.
XCom* FindComPort(int comNumber);
