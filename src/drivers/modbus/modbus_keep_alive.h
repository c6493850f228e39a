#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/modbus/modbus_exchange.h"

/// Asks an idle network device for one register now and then, and reconnects one that no longer answers. Measurement
/// thread.
class ModbusKeepAlive {
public:
    enum class Event {
        None,
        Reconnected, ///< A lost connection works again.
        Lost
    };

    ModbusKeepAlive();
    /// After every other exchange with the device.
    void NoteAccess(const DriverState& device);
    /// The work of `DEV_CMD_KEEP_ALIVE`. With `mayAsk` false no new question is asked.
    Event Step(const DriverCall& call, bool mayAsk = true);

private:
    void Ask(const DriverCall& call);
    Event AwaitReply(const DriverCall& call);

    ModbusExchange m_exchange;
    double m_lastAccess;
    double m_askTime = 0; ///< An output that waits for the reply counts as an access.
};
