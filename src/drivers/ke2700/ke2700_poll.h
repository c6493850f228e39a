#pragma once

#include "drivers/cards/card_poll.h"

#include <thread>

/// A scan, whose readings come as one line. After a failure the instrument is set up anew.
class KE2700Poll : public CardPoll {
public:
    KE2700Poll();

protected:
    std::span<const Card> CardsOf(const DriverCall& call) const override;
    double TrialScanSeconds(const DriverCall& call) const override;
    Request MakeScanRequest(const DriverCall& call, int readings) override;
    Reply TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    void ScanFailed(const DriverCall& call) override;

private:
    std::atomic<bool> m_isResetting = false;
    /// A 2701 that has lost its connection accepts no other one until it is asked to give that up.
    std::jthread m_connectionReset;
};
