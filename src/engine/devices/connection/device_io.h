#pragma once

// Texts and bytes to and from an open device, whatever its interface. Any thread that has the device selected.

#include <QByteArray>

#include <cstdint>
#include <memory>
#include <optional>
#include <span>

class Port;
class XCom;
class XGpib;

enum class TextSecrecy {
    Plain,
    Secret, ///< A password or the like, which the trace must not show.
};

/// Sends the device's prefix and then the text, to which no line end is added. Markers in the text:
/// - ESC Z ends a part with CR LF and waits for one reply line (on GPIB it is just CR LF);
/// - ESC Y and a digit pause for that many tenths of a second, "0" for a whole one (not on GPIB);
/// - the first ESC T, or else ESC D, triggers a GPIB device.
/// False only when a reply that ESC Z waits for did not come.
bool StringToDevice(int index, const QByteArray& text, TextSecrecy secrecy = TextSecrecy::Plain);
/// One reply line with its terminator, within the device's time-out.
std::optional<QByteArray> StringFromDevice(int index, int maxLength);

/// With `withOptions`, the device's prefix goes first and its rest follows. False when the port refused.
bool WriteDeviceBytes(int index, QByteArrayView data, bool withOptions = false);
/// False when nothing came; a part of the buffer counts as success. True for an interface without a port.
bool ReadDeviceBytes(int index, std::span<std::uint8_t> buffer);
/// All of them, as long as bytes keep coming within the time-out; nothing when the device falls silent before.
std::optional<QByteArray> ReadDeviceExactly(int index, qsizetype count);
void SendDeviceSendOptions(int index);

/// Starts collecting input in the caller's buffer. `keepEos`: a GPIB read ends at the terminator.
void SetDeviceReceiveBuffer(int index, std::span<std::uint8_t> buffer, bool keepEos = false);
/// How many bytes that buffer holds by now.
int PollDeviceReceiveBuffer(int index);
/// Discards what has arrived, without waiting, and returns the number of bytes. Ends the use of a receive buffer.
int FlushDeviceInput(int index);
/// Discards lines until the device falls silent; true when there were any.
bool DrainDeviceInput(int index);

// In seconds. The setters return the previous value.
double GetDeviceTimeout(int index);
double SetDeviceTimeout(int index, double seconds);
double SetDeviceTimeoutAtLeast(int index, double seconds);
/// Sets the port's time-out and leaves the configured one.
void ApplyDevicePortTimeout(int index, double seconds);

/// While it lives, no port gets a longer time-out from this thread.
class PortTimeoutLimit {
public:
    explicit PortTimeoutLimit(double seconds);
    PortTimeoutLimit(const PortTimeoutLimit&) = delete;
    PortTimeoutLimit& operator=(const PortTimeoutLimit&) = delete;
    ~PortTimeoutLimit();
};

/// The reply terminator from the next open on.
void SetDevicePortMode(int index, char terminator);
/// The reply terminator now.
void SetDevicePortParameter(int index, char terminator);

// Null when the device's address names no such port.
XCom* GetDeviceSerialPort(int index);
XGpib* GetDeviceGpibPort(int index);
/// The port of the device's interface; null when it has none.
std::shared_ptr<Port> GetDevicePort(int index);
/// Aborts a pending GPIB read. Nothing on other interfaces.
void StopDevicePortIO(int index);
bool IsGpibServiceRequest(int index);
