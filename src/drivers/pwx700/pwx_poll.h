#pragma once

#include "drivers/kit/keep_alive_exchange.h"
#include "drivers/kit/stepped_poll.h"
#include "drivers/pwx700/pwx_settings.h"

/// Fetches the present values of all channels. Once the logger answers again after a failure, it queues the download of
/// what was missed.
class PWXPoll : public SteppedPoll {
public:
    explicit PWXPoll(const PWXConfig& settings);

    KeepAliveExchange keepAlive;

private:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

    void TakeValues(QByteArrayView values, ScanRecord record);
    /// The trigger channels with a new value, from 1.
    std::vector<int> ChangedTriggers() const;

    const PWXConfig& m_settings; ///< Of the device, which keeps them during the measurement.
    const std::vector<PWXChannelInfo> m_channels;
    const double m_start;
    QByteArray m_request;
    std::vector<DeviceScanValue> m_values;    ///< Of the last reply, whose scan may yet be dropped.
    std::vector<DeviceScanValue> m_delivered; ///< Of the last scan.
};
