#include "drivers/ke3706/ke3706_poll.h"

#include "drivers/ke3706/ke3706_driver.h"
#include "drivers/ke3706/ke3706_setup.h"

#include <cstring>

namespace {

constexpr double RecoveryPause = 5;

} // namespace

KE3700Poll::KE3700Poll()
    : CardPoll({.timeoutRestarts = true, .recoveryPause = RecoveryPause, .recoveryChecksSetup = true})
{
}

std::span<const Card> KE3700Poll::CardsOf(const DriverCall& call) const
{
    return KE3700Driver::SettingsOf(call.own).cards;
}

double KE3700Poll::TrialScanSeconds(const DriverCall& call) const
{
    return KE3700Driver::SettingsOf(call.own).scanTime;
}

SteppedPoll::Request KE3700Poll::MakeScanRequest(const DriverCall& call, int)
{
    // A script may have changed the channels since the instrument was set up.
    const int readings = static_cast<int>(KE3700Driver::SettingsOf(call.own).scannedInputs.size());
    if (std::exchange(m_readings, readings) != readings)
        m_request = MakeKE3700ScanRequest(readings);
    return {.bytes = m_request, .longestReply = static_cast<int>(LongestKE3700Reply(readings))};
}

SteppedPoll::Reply KE3700Poll::TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record)
{
    const QStringList& inputs = KE3700Driver::SettingsOf(call.own).scannedInputs;
    if (inputs.empty())
        return Reply::Invalid;
    const KE3700Reply reply = ParseKE3700Reply(received, m_readings);
    if (reply.state != KE3700Reply::State::Complete)
        return reply.state == KE3700Reply::State::Invalid ? Reply::Invalid : Reply::Incomplete;
    // They come in the order of the table, which may be older than the instrument's setup.
    const std::vector<DeviceChannelInfo>& table = call.device.channelInfo;
    auto next = table.begin();
    const char* bytes = reply.readings.data();
    for (const QString& input : inputs) {
        float value = 0;
        std::memcpy(&value, bytes, sizeof value);
        bytes += sizeof value;
        const auto channel = std::find_if(next, table.end(), [&](const auto& info) { return info.name == input; });
        if (channel == table.end())
            continue;
        next = channel + 1;
        SetScanValue(record, static_cast<int>(channel - table.begin()),
                     std::abs(value) < Overflow ? ValueStatus::Valid : ValueStatus::Error, value);
    }
    return Reply::Taken;
}

bool KE3700Poll::Recover(const DriverCall& call, std::stop_token stop)
{
    return InitKE3700(call.index, KE3700Driver::SettingsOf(call.own), std::move(stop));
}
