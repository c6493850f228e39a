#include "drivers/m300/m300_poll.h"

#include "drivers/m300/m300_driver.h"
#include "drivers/m300/m300_link.h"
#include "drivers/m300/m300_setup.h"

namespace {

void StoreReading(ScanRecord record, int channel, double value)
{
    const bool isValid = std::abs(value) < CardPoll::Overflow;
    SetScanValue(record, channel, isValid ? ValueStatus::Valid : ValueStatus::Error,
                 isValid ? static_cast<float>(value) : 0);
}

} // namespace

std::span<const Card> M300Poll::CardsOf(const DriverCall& call) const
{
    return M300Driver::SettingsOf(call.own).cards;
}

double M300Poll::TrialScanSeconds(const DriverCall& call) const
{
    return M300Driver::SettingsOf(call.own).scanTime;
}

SteppedPoll::Request M300Poll::MakeScanRequest(const DriverCall& call, int)
{
    return {.bytes = "INIT\r\n*TRG\r\nFETCH?\r\n", .longestReply = LongestM300Reply(call.device.channels)};
}

SteppedPoll::Reply M300Poll::TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record)
{
    const qsizetype end = received.indexOf(call.device.terminator);
    if (end < 0)
        return Reply::Incomplete;
    return TakeNamedReadings(call, received.first(end), record, StoreReading) ? Reply::Taken : Reply::Invalid;
}

void M300Poll::Reconnected(const DriverCall& call)
{
    SelectDevice(call.index);
}

bool M300Poll::Recover(const DriverCall& call, std::stop_token stop)
{
    M300Setup setup(call.index, std::move(stop));
    if (!setup.Ask("*IDN?") || !InitM300(setup, M300Driver::SettingsOf(call.own)))
        return false;
    StartM300Scans(setup);
    return true;
}

void M300Poll::Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply)
{
    Vxi11Client& client = M300Link::Of(call.index).client;
    client.SetTimeout(call.device.timeout + ScanSeconds(call));
    // Each command is a message of its own.
    while (!bytes.isEmpty()) {
        const qsizetype end = bytes.indexOf('\n') + 1;
        client.BeginWrite(bytes.first(end));
        bytes = bytes.sliced(end);
    }
    if (longestReply > 0)
        client.BeginRead(longestReply);
    client.Advance();
}

QByteArrayView M300Poll::Collected(const DriverCall& call)
{
    Vxi11Client& client = M300Link::Of(call.index).client;
    client.Advance();
    return client.Received();
}

/// The instrument never talks unasked, and a new command makes it drop the answer to an old one.
int M300Poll::DiscardInput(const DriverCall& call)
{
    M300Link::Of(call.index).client.Abandon();
    return 0;
}

bool M300Poll::IsLinkUp(const DriverCall& call)
{
    return M300Link::Of(call.index).client.IsOpen();
}
