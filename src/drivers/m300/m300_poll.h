#pragma once

#include "drivers/cards/card_poll.h"
#include "drivers/m300/m300_settings.h"

/// A scan, whose readings come as one line. After a failure or a suspension the instrument is set up anew.
class M300Poll : public CardPoll {
public:
    M300Poll() : CardPoll({.recoveryPause = 0, .recoveryChecksSetup = true}) {}

protected:
    std::span<const Card> CardsOf(const DriverCall& call) const override;
    double TrialScanSeconds(const DriverCall& call) const override;
    Request MakeScanRequest(const DriverCall& call, int readings) override;
    Reply TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record) override;
    void Reconnected(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

    void Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply) override;
    QByteArrayView Collected(const DriverCall& call) override;
    int DiscardInput(const DriverCall& call) override;
    bool IsLinkUp(const DriverCall& call) override;
};
