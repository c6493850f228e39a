#pragma once

// Loggers on the USB bus, through the manufacturer's library, which the environment variable ZELK_GL_USB_LIBRARY names.

#include <QByteArray>

#include <cstdint>
#include <optional>
#include <vector>

/// Loads the library when needed. Without `quiet`, the user is told that it is missing. Any thread.
bool LoadGLUsbLibrary(bool quiet);

// One device at a time is talked to by one thread, which has it selected.

/// Looks for the logger with the device's USB id and keeps its handle. It waits for replies.
bool OpenGLUsbDevice(int index);
void CloseGLUsbDevice(int index);
bool IsGLUsbDeviceOpen(int index);

/// False when the device is not open.
bool WriteToGLUsb(int index, QByteArrayView text);
/// A line with its end. Waits for each byte for the device's time-out; empty when none came.
QByteArray ReadLineFromGLUsb(int index);
/// What has arrived; does not wait.
int DiscardGLUsbInput(int index);

/// A read that the library carries out by itself. The buffer stays where it is as long as the object lives, since the
/// library may still write into it after a time-out.
class GLUsbBlockRead {
public:
    explicit GLUsbBlockRead(qsizetype longest) : m_buffer(longest) {}

    /// Appends to what has been read if `offset` is not 0.
    bool Start(int index, qsizetype offset, qsizetype count);
    QByteArrayView Received() const;

private:
    /// The library's own record of a read.
    struct Status {
        std::uint32_t unused = 0;
        std::uint32_t received = 0;
        std::uint32_t state = 0;
    };

    std::vector<char> m_buffer;
    mutable Status m_status;
    qsizetype m_offset = 0;
    qsizetype m_count = 0;
};
