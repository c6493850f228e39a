#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/pms/pms_instrument.h"

class GapScans;

/// Fetches the newest sample and releases those before it. After an outage a job first brings what the instrument has
/// queued meanwhile to the running projects.
class PMSPoll : public SteppedPoll {
public:
    PMSPoll(int index, const PMSDeviceInfo& settings);

    using SteppedPoll::RequestRecovery;

private:
    enum class Action {
        ReadSample,
        Release,
        Clear
    };

    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;

    Reply TakeSample(const DriverCall& call, const PMSSample& sample);
    void StoreSample(const DriverCall& call, const PMSSample& sample);
    bool CollectBacklog(const DriverCall& call, const std::stop_token& stop, GapScans& scans);
    bool HasQueueMoved(const PMSSample& sample);
    /// The instrument has stopped since, and shows it for ever.
    bool IsLeftOver(const PMSSample& sample);
    /// Too old for the number of samples behind it, so that the instrument's clock or queue cannot be right.
    bool IsStale(const PMSSample& sample, double clockOffset) const;

    const PMSDeviceInfo m_settings;
    const ModbusFraming m_framing;
    ModbusExchange m_exchange;
    Action m_action = Action::ReadSample;

    // Of the sample that was released last.
    TimeValue m_releasedTime = 0;
    int m_releasedQueue = 0;

    TimeValue m_clearedTime = 0; ///< of the last sample, if it was a left-over
    double m_clockDelay = 0;     ///< of an instrument whose clock is behind

    bool m_hasMeasured = false; ///< The instrument is measuring, or was with the sample before.
    double m_clockOffset = 0;   ///< Of the program's clock, by the newest live sample.
};
