#pragma once

#include "drivers/cards/card_poll.h"
#include "drivers/ke3706/ke3706_settings.h"

/// A scan, whose readings come in one binary block of known length. After a failure the instrument is set up anew.
class KE3700Poll : public CardPoll {
public:
    KE3700Poll();

protected:
    std::span<const Card> CardsOf(const DriverCall& call) const override;
    double TrialScanSeconds(const DriverCall& call) const override;
    Request MakeScanRequest(const DriverCall& call, int readings) override;
    Reply TakeReadings(const DriverCall& call, QByteArrayView received, ScanRecord record) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

private:
    int m_readings = 0;
    QByteArray m_request;
};
