#pragma once

#include "drivers/kit/keep_alive_exchange.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/rms/rms_settings.h"

/// Fetches the present values of a logger. Once it answers again after a failure, the download of what was missed is
/// queued.
class RMSPoll : public SteppedPoll {
public:
    explicit RMSPoll(const RMSDeviceSettings& settings);

    KeepAliveExchange keepAlive;

private:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;

    const int m_sampleInterval;
    const double m_start;
};
