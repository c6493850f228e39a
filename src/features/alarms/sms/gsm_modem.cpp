#include "features/alarms/sms/gsm_modem.h"

#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/record_port.h"
#include "engine/settings/program/base_config_info.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

constexpr double ReadSeconds = 0.5;
constexpr int MostBytesPerLook = 4096;

} // namespace

void SetModemInterface(DeviceSettings& port, const SmsSettings& settings)
{
    port.interfaceType = static_cast<InterfaceType>(settings.portType);
    port.address = settings.port;
    port.netAddress = settings.networkAddress;
}

bool GsmModem::Open(const SmsSettings& settings)
{
    Close();
    SetModemInterface(m_port, settings);
    m_open = OpenRecordPort(m_port, ReadSeconds, {}) == OpenResult::Ok;
    return m_open;
}

void GsmModem::Close()
{
    // A port that could not be opened may be a device's.
    if (std::exchange(m_open, false))
        ClosePortObject(m_port);
}

void GsmModem::Send(const QByteArray& command)
{
    m_replies.clear();
    WriteDeviceText(m_port, command);
}

const QByteArray& GsmModem::Replies()
{
    std::array<std::uint8_t, MostBytesPerLook> buffer;
    std::size_t filled = 0;
    while (filled < buffer.size()) {
        const auto waiting = std::min<std::size_t>(HasDeviceInput(m_port), buffer.size() - filled);
        const std::size_t count = waiting > 0 ? ReadPortBytes(m_port, std::span(buffer).subspan(filled, waiting)) : 0;
        if (count == 0)
            break;
        filled += count;
    }
    return m_replies.append(QByteArrayView(buffer.data(), static_cast<qsizetype>(filled)));
}
