#pragma once

#include "engine/devices/ports/port.h"

#include <memory>

class GpibLibrary;
struct GpibRead;

/// One primary address on a GPIB board, served by an NI-488.2 compatible library that is loaded on first use.
class XGpib final : public Port {
public:
    /// False without library or board; the user is told which.
    bool Open(int board, int primaryAddress, OpenFlags flags);
    /// Takes the device off line.
    void Close() override;
    bool IsOpen() const { return m_device.has_value(); }

    void SetTimeout(float seconds) override;
    /// Whether reads end at the terminator.
    void SetEosMode(bool on);

    bool Write(QByteArrayView data) override;
    std::optional<QByteArray> ReadLine(int maxLength) override;
    std::size_t ReadExact(std::span<std::uint8_t> buffer) override;

    /// Has the read thread read one message; there is one such read at a time on all boards. The buffer is filled by
    /// the `PollReceive` that finds the read finished.
    bool StartAsyncRead(std::span<std::uint8_t> buffer, bool keepEos);
    /// `StartAsyncRead` for binary data.
    void SetReceiveBuffer(std::span<std::uint8_t> buffer) override;
    /// 0 while the read is under way.
    std::size_t PollReceive() override;
    /// Aborts a pending read.
    void Stop();

    void Trigger();
    void GoToLocal();
    /// A serial poll.
    std::optional<std::uint8_t> ReadStatusByte();
    bool IsServiceRequest();

private:
    std::shared_ptr<GpibLibrary> m_library;
    std::shared_ptr<GpibRead> m_read;
    std::optional<int> m_device;
    int m_board = 0;
};

inline constexpr int GpibBoardCount = 4;
inline constexpr int GpibAddressCount = 30;

/// The port of board 0 to 3 and primary address 1 to 30; null for any other.
XGpib* FindGpibPort(int board, int primaryAddress);

/// Whether the library is usable; loads it when needed. It is "libgpib.so.0", unless the environment variable
/// ZELK_GPIB_LIBRARY names another file. Any thread.
bool LoadGpibLibrary();

/// At program end, when no device is in use any more: clears the bus and unloads the library.
void ShutdownPorts();
