#include "drivers/modbus/modbus_keep_alive.h"

#include "common/time/clock.h"
#include "engine/devices/connection/device_connection.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/settings/startup/startup_settings.h"

namespace {

constexpr double IdleSeconds = 20;
constexpr int Questions = 2;

} // namespace

ModbusKeepAlive::ModbusKeepAlive() : m_lastAccess(GetPerformanceSeconds()) {}

void ModbusKeepAlive::NoteAccess(const DriverState& device)
{
    m_lastAccess = GetPerformanceSeconds();
    device.lastAccessTime = static_cast<std::int64_t>(GetLocalTimeSeconds());
}

ModbusKeepAlive::Event ModbusKeepAlive::Step(const DriverCall& call, bool mayAsk)
{
    if (call.device.requestBusy != 0)
        return AwaitReply(call);
    if (call.device.autoRun.openOnDemand != 0 || GetPerformanceSeconds() - m_lastAccess < IdleSeconds)
        return Event::None;
    if (call.device.selected || call.device.onlineSuspendCount > 0 ||
        call.device.EffectiveSuspendMode() != SuspendMode::Running)
        return Event::None;
    if (call.device.openState == OpenState::Blocked) {
        const bool reconnected = ReconnectDevice(call.index) == OpenResult::Ok;
        if (reconnected)
            TraceModbus(call.index, "Reconnected by KeepAlive");
        NoteAccess(call.own);
        return reconnected ? Event::Reconnected : Event::None;
    }
    if (mayAsk && call.device.openState == OpenState::Open && call.device.interfaceType == InterfaceType::ETHERNET &&
        SelectDevice(call.index) != OpenResult::Busy)
        Ask(call);
    return Event::None;
}

void ModbusKeepAlive::Ask(const DriverCall& call)
{
    const bool counts = !Startup()->deviceMode.Has(DeviceMode::ModbusTransactionIdZero);
    m_exchange =
        ModbusExchange::Read(ModbusFraming::Of(call.index), counts, {ModbusFunction::ReadInputRegisters, 0}, 1);
    FlushDeviceInput(call.index);
    WriteDeviceBytes(call.index, m_exchange.Request(), true);
    call.own.scanBuffer.resize(m_exchange.ReplyLength());
    SetDeviceReceiveBuffer(call.index, call.own.scanBuffer);
    call.own.requestBusy = call.device.requestBusy + 1;
    m_askTime = GetPerformanceSeconds();
    NoteAccess(call.own);
}

ModbusKeepAlive::Event ModbusKeepAlive::AwaitReply(const DriverCall& call)
{
    const QByteArrayView received(call.device.scanBuffer.data(), std::max(PollDeviceReceiveBuffer(call.index), 0));
    // Any whole reply shows that the device lives, a refusal too.
    const bool alive = m_exchange.Judge(received) != ModbusExchange::Verdict::Incomplete;
    if (!alive && GetPerformanceSeconds() - m_askTime <= call.device.timeout)
        return Event::None;
    if (!alive && call.device.requestBusy < Questions) {
        Ask(call);
        return Event::None;
    }
    SetDeviceReceiveBuffer(call.index, {});
    DeselectDevice(call.index);
    call.own.requestBusy = 0;
    if (!alive) {
        TraceModbus(call.index,
                    IsNetDeviceConnected(call.index) ? "KeepAlive failed" : "KeepAlive failed connection down");
        ReconnectDevice(call.index);
    }
    NoteAccess(call.own);
    return alive ? Event::None : Event::Lost;
}
