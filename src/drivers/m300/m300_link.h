#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/kit/vxi11_client.h"
#include "engine/devices/connection/device_connection.h"

/// The connection to one device. It belongs to the thread that has the device selected.
class M300Link {
public:
    static M300Link& Of(int deviceIndex);

    /// The answer to `DEV_CMD_OPEN`.
    DeviceStatus Open(const DriverCall& call);
    void Close();
    /// The answer to `DEV_CMD_RECONNECT`: closes a broken connection, and later opens it again. It never waits.
    OpenResult Reconnect(const DriverCall& call);

    Vxi11Client client;

private:
    DeviceStatus Connect(const DriverCall& call);

    bool m_connecting = false;
    double m_givenUpAt = 0;
    // The look-up of a name may wait, so a reconnect uses the last one.
    QString m_host;
    QString m_address;
};
