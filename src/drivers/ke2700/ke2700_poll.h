#pragma once

#include "drivers/ke2700/ke2700_settings.h"
#include "drivers/kit/stepped_poll.h"

#include <thread>

/// A scan: all channels in one reply, then each totalizer and the digital lines.
class KE2700Poll : public SteppedPoll {
public:
    KE2700Poll();

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    void ScanFailed(const DriverCall& call) override;

private:
    struct Query {
        QByteArray command;
        int firstInput = 0; ///< In the scan record.
        int lines = 0;      ///< Digital ones; 0 for a totalizer.
        int counterBits = 0;
    };

    static std::vector<Query> QueriesOf(const KE2700SetupInfo& settings);

    std::vector<Query> m_queries;
    double m_triggerTime = 0;
    double m_longestScan = 0; ///< Seconds.

    std::atomic<bool> m_isResetting = false;
    /// A 2701 that has lost its connection accepts no other one until it is asked to give that up.
    std::jthread m_connectionReset;
};
