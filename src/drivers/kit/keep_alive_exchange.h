#pragma once

#include "drivers/kit/driver_call.h"

#include <utility>

/// How network loggers are asked for their values: a Modbus header, then the function 100.
namespace logger_frame {
inline constexpr QByteArrayView ValuesRequest("\x00\x01\x00\x00\x00\x05\x00\x64\x00\x00\x01", 11);
/// Of a reply.
inline constexpr int HeaderSize = 11;
/// Of the data that follow the complete header.
int DataSize(QByteArrayView header);
} // namespace logger_frame

/// Keeps the connection to a logger open while nothing else is asked for: it sends `ValuesRequest` twice at most, and
/// reconnects when no answer comes. The driver sets `lastAccessTime` when it prepares the device, and clears
/// `requestBusy`. Measurement thread.
class KeepAliveExchange {
public:
    KeepAliveExchange();

    /// The device has been asked for something else.
    void NoteAccess();
    /// One step, for `DEV_CMD_KEEP_ALIVE`.
    void Step(const DriverCall& call);
    /// Whether the connection has failed since the last call.
    bool TakeFailure() { return std::exchange(m_failed, false); }

private:
    void Send(const DriverCall& call);
    void End(const DriverCall& call);

    bool m_failed = false;
    double m_lastAccess;
};
