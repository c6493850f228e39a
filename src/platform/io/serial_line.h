#pragma once

#include <QByteArrayView>
#include <QString>

#include <chrono>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

/// The numbers of these three are stored in the device configuration file.
enum class Parity : std::int32_t {
    None = 0,
    Odd = 1,
    Even = 2,
    Mark = 3,
    Space = 4
};
enum class StopBits : std::int32_t {
    One = 0,
    OneAndAHalf = 1,
    Two = 2
};
enum class Handshake : std::int32_t {
    None = 0,
    Hardware = 1,
    Software = 2
};

struct LineSettings {
    int baudRate = 9600;
    Parity parity = Parity::None;
    int dataBits = 8;
    StopBits stopBits = StopBits::One;
    Handshake handshake = Handshake::None;

    bool operator==(const LineSettings&) const = default;
};

namespace platform {

/// The tty behind COMn: the key COMn under [SerialPorts] in the user's zelk/ports.conf, else /dev/ttyS(n-1).
/// Any thread.
QString SerialDevicePath(int comNumber);
/// Stores that setting; an empty path goes back to the default. Any thread.
void SetSerialDevicePath(int comNumber, const QString& path);

/// The COM numbers whose tty exists, ascending. Any thread.
std::vector<int> EnumerateComPorts();

/// The COM numbers that have a modem: the list "Ports" under [Modems] in the same file. Any thread.
std::vector<int> ModemComNumbers();
void SetModemComNumbers(const std::vector<int>& comNumbers);

/// A tty in raw mode, held exclusively. Any thread, one at a time.
class SerialLine {
public:
    SerialLine() = default;
    SerialLine(const SerialLine&) = delete;
    SerialLine& operator=(const SerialLine&) = delete;
    ~SerialLine();

    /// Fails when the path is no tty or another holder has it. Speed and framing stay as they were.
    bool Open(const QString& path);
    void Close();
    bool IsOpen() const { return m_fd >= 0; }
    int Descriptor() const { return m_fd; }
    /// Closed, or hung up by the system, as when its adapter was pulled out. Only opening it anew helps.
    bool IsGone() const;

    /// Any baud rate that the hardware can do. One and a half stop bits become two; hardware handshake is RTS/CTS.
    bool Apply(const LineSettings& settings);

    /// Waits for input and takes what is there: 0 on time-out, nothing when the line is gone.
    std::optional<std::size_t> Read(std::span<std::uint8_t> buffer, std::chrono::milliseconds limit);
    /// True when the driver took every byte within the limit.
    bool Write(QByteArrayView data, std::chrono::milliseconds limit);
    std::size_t BytesWaiting() const;
    void DiscardInput();
    /// Drops what the driver has not sent yet.
    void DiscardOutput();
    /// Whether a framing, parity or overrun error or a break occurred since the last call.
    bool TakeLineError();
    /// The carrier-detect signal; false also where the line has none. May be called beside a read or write.
    bool HasCarrier() const;

private:
    int m_fd = -1;
    std::int64_t m_errorCount = 0;
};

} // namespace platform
