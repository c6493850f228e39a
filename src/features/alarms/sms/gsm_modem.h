#pragma once

#include "engine/devices/table/device_interface_data.h"

struct SmsSettings;

inline constexpr int SmsTraceCategory = 2030;

void SetModemInterface(DeviceSettings& port, const SmsSettings& settings);

/// The port of the GSM modem, and the replies that have come since the last command. One thread at a time.
class GsmModem {
public:
    GsmModem() = default;
    GsmModem(const GsmModem&) = delete;
    GsmModem& operator=(const GsmModem&) = delete;
    ~GsmModem() { Close(); }

    bool Open(const SmsSettings& settings);
    void Close();
    /// Forgets the replies so far.
    void Send(const QByteArray& command);
    /// Takes in what has arrived, without waiting.
    const QByteArray& Replies();

private:
    DeviceInterfaceData m_port;
    bool m_open = false;
    QByteArray m_replies;
};
