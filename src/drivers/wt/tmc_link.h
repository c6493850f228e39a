#pragma once

#include "engine/devices/table/device_interface_data.h"

/// A connection over which an instrument takes and gives whole messages: USB or VXI-11. Any thread, one at a time.
/// Nothing but `Exchange` waits.
class TmcLink {
public:
    enum class Progress {
        Running,
        Done,
        Failed
    };

    virtual ~TmcLink() = default;

    /// Begins to connect, over the device's interface; what follows waits its turn. Null when there is no way, as to an
    /// instrument that is not plugged in.
    static std::unique_ptr<TmcLink> Open(const DeviceInterfaceData& device, const QString& usbId);

    /// In seconds, for each message.
    virtual void SetTimeout(double seconds) = 0;
    /// Sends the message, unless it is empty, and then reads one of up to `longestReply` bytes, unless that is 0. An
    /// exchange that is under way is abandoned.
    virtual void Begin(const QByteArray& message, qsizetype longestReply) = 0;
    virtual Progress Advance() = 0;
    /// What the exchange has brought so far.
    virtual const QByteArray& Received() const = 0;
    virtual void Abandon() = 0;
    /// False once the connection has failed. Then only a new one helps.
    virtual bool IsUp() const = 0;

    /// `Begin`, and waits for the reply: not on the measurement thread.
    std::optional<QByteArray> Exchange(const QByteArray& message, qsizetype longestReply);
};
