#include "drivers/kit/keep_alive_exchange.h"

#include "common/time/clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"

#include <QtEndian>

using logger_frame::HeaderSize;

namespace {

constexpr double IdleSeconds = 10;
constexpr int DataSizePosition = 8;
constexpr int MostData = 200;
constexpr int MostRequests = 2;

} // namespace

int logger_frame::DataSize(QByteArrayView header)
{
    return qFromLittleEndian<std::uint16_t>(header.data() + DataSizePosition);
}

KeepAliveExchange::KeepAliveExchange() : m_lastAccess(GetPerformanceSeconds()) {}

void KeepAliveExchange::NoteAccess()
{
    m_lastAccess = GetPerformanceSeconds();
}

void KeepAliveExchange::Step(const DriverCall& call)
{
    const DeviceInterfaceData& device = call.device;
    if (device.requestBusy != 0) {
        const QByteArrayView received(device.scanBuffer.data(), std::max(PollDeviceReceiveBuffer(call.index), 0));
        const int announced = received.size() < HeaderSize ? MostData : logger_frame::DataSize(received);
        if (received.size() >= HeaderSize + std::min(announced, MostData))
            return End(call);
        if (GetPerformanceSeconds() - m_lastAccess <= device.timeout)
            return;
        if (device.requestBusy < MostRequests)
            return Send(call);
        End(call);
        m_failed = true;
        ReconnectDevice(call.index);
        return;
    }
    const bool isIdle = GetPerformanceSeconds() - m_lastAccess >= IdleSeconds && !device.selected &&
                        device.onlineSuspendCount == 0 && device.openState == OpenState::Open &&
                        device.interfaceType == InterfaceType::ETHERNET;
    if (isIdle && SelectDevice(call.index) == OpenResult::Ok)
        Send(call);
}

void KeepAliveExchange::Send(const DriverCall& call)
{
    FlushDeviceInput(call.index);
    WriteDeviceBytes(call.index, logger_frame::ValuesRequest, true);
    call.own.scanBuffer.resize(HeaderSize + MostData);
    SetDeviceReceiveBuffer(call.index, call.own.scanBuffer);
    call.own.requestBusy = call.device.requestBusy + 1;
    NoteAccess();
}

void KeepAliveExchange::End(const DriverCall& call)
{
    SetDeviceReceiveBuffer(call.index, {});
    DeselectDevice(call.index);
    call.own.requestBusy = 0;
    NoteAccess();
}
