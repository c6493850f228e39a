#include "drivers/ke2700/ke2700_poll.h"

#include "common/log/log.h"
#include "drivers/cards/card_setup.h"
#include "drivers/ke2700/ke2700_driver.h"
#include "drivers/ke2700/ke2700_setup.h"
#include "engine/devices/connection/device_io.h"
#include "engine/devices/connection/network_links.h"
#include "engine/devices/ports/network.h"
#include "engine/devices/ports/xnet.h"
#include "platform/io/tcp_socket.h"

namespace {

constexpr double RecoveryPause = 5;
constexpr int BytesPerReading = 50;
constexpr int LeastReplySize = 100;

void StoreValue(ScanRecord record, int input, double value)
{
    const bool isValid = std::abs(value) < CardPoll::Overflow;
    SetScanValue(record, input, isValid ? ValueStatus::Valid : ValueStatus::Error, static_cast<float>(value));
}

/// Asks a 2701 to give up its old connection.
void ResetConnection(const QString& host)
{
    constexpr int ResetPort = 2701;
    constexpr double PingSeconds = 0.5;
    constexpr std::chrono::milliseconds Limit(500);
    if (!Ping(host, PingSeconds, ResetPort))
        return;
    platform::TcpSocket socket;
    if (!socket.Create())
        return;
    socket.BeginConnect(ResolveHostAddress(host), ResetPort);
    if (socket.WaitConnected(Limit) == platform::ConnectProgress::Connected)
        socket.Write("KI2701", Limit);
}

} // namespace

KE2700Poll::KE2700Poll()
    : CardPoll({.timeoutRestarts = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true})
{
}

std::span<const Card> KE2700Poll::CardsOf(const DriverCall& call) const
{
    return KE2700Driver::SettingsOf(call.own).cards;
}

double KE2700Poll::TrialScanSeconds(const DriverCall& call) const
{
    return KE2700Driver::SettingsOf(call.own).scanTime;
}

SteppedPoll::Request KE2700Poll::MakeScanRequest(const DriverCall& call, int)
{
    const bool isEmulating = KE2700Driver::SettingsOf(call.own).options.Has(KEOption::EmulatingDAQ);
    return {.bytes = isEmulating ? "ROUT:SCAN:LSEL INT\r\nREAD?\r\n" : "READ?\r\n",
            .longestReply = std::max(call.device.scanChannelCount * BytesPerReading, LeastReplySize)};
}

SteppedPoll::Reply KE2700Poll::TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record)
{
    const qsizetype end = received.indexOf(call.device.terminator);
    if (end < 0)
        return Reply::Incomplete;
    const QByteArrayView line = received.first(end);
    WriteTrace(QString::fromLatin1(line.trimmed()), call.device.name);
    if (!KE2700Driver::SettingsOf(call.own).frontInputs)
        return TakeNamedReadings(call, line, record, StoreValue) ? Reply::Taken : Reply::Invalid;
    const std::optional<double> value = NumberScanner(line).ReadDouble();
    if (!value)
        return Reply::Invalid;
    StoreValue(record, 0, *value);
    return Reply::Taken;
}

bool KE2700Poll::Recover(const DriverCall& call, std::stop_token stop)
{
    const KE2700SetupInfo& settings = KE2700Driver::SettingsOf(call.own);
    CardSetup setup(call.index, stop);
    if (!setup.Ask("*IDN?"))
        return false;
    if (!settings.frontInputs)
        return InitKE2700(call.index, settings, KE2700Start::WithProgram, stop);
    setup.Send(KE2700ScanFormat);
    return true;
}

void KE2700Poll::ScanFailed(const DriverCall& call)
{
    if (call.device.interfaceType != InterfaceType::ETHERNET || IsNetDeviceConnected(call.index))
        return;
    // The instrument would give up the new connection too.
    if (const std::shared_ptr<XNet> link = GetDeviceNetConnection(call.index); link && link->IsConnecting())
        return;
    if (m_isResetting.exchange(true))
        return;
    m_connectionReset = std::jthread([this, host = call.device.netAddress] {
        ResetConnection(host);
        m_isResetting = false;
    });
}
