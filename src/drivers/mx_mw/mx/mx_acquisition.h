#pragma once

#include "drivers/kit/driver_call.h"
#include "drivers/mx_mw/mx/mx_fifo.h"
#include "drivers/mx_mw/mx/mx_settings.h"

#include <QDeadlineTimer>

#include <array>
#include <stop_token>

/// A measurement with an MX100. The library's calls wait for the unit, so each poll starts a job (device_jobs.h) and
/// looks in steps whether it is done. After a lost connection further jobs restore it, and fetch the scans that the
/// unit has kept. Measurement thread, unless said otherwise; jobs and polls never work at the same time.
class MXAcquisition : public DriverData {
public:
    static constexpr int MostRecords = 100;

    /// Looks how the unit measures and waits for its first scans. False when it does not answer. Not on the measurement
    /// thread.
    bool Begin(const DriverCall& call, const MXDeviceConfig& settings);

    /// The answer to `DEV_CMD_GET_DATA`.
    DeviceStatus Step(const DriverCall& call);
    /// Lets the unit hear from the program at least once a minute.
    void KeepAlive(const DriverCall& call);

    double ShortestInterval() const;
    double LongestInterval() const;
    /// The channels were read again, while no poll was under way.
    void NoteNewSetup() { m_mayHaveNewSetup = true; }
    /// The unit numbers its scans anew. For a job.
    void ForgetScans();

private:
    /// The values of `pollStep`.
    enum class Phase {
        Start = 0,
        AwaitScans,
        AwaitOtherJob,
        Finished,
    };
    /// What a poll has started.
    enum class Activity {
        None,
        Read,
        Reconnect
    };
    enum class Outcome {
        None, ///< The job could not begin.
        Read,
        NothingYet,
        Lost
    };

    DeviceStatus StartPoll(const DriverCall& call);
    DeviceStatus AwaitOtherJob(const DriverCall& call);
    DeviceStatus AwaitScans(const DriverCall& call);
    DeviceStatus Deliver(const DriverCall& call);
    DeviceStatus Enter(const DriverCall& call, Phase phase, double mostSeconds);
    DeviceStatus Finish(const DriverCall& call, DeviceStatus status);
    void FollowClock(const DriverCall& call);

    // The jobs.
    Outcome ReadScans(const DriverCall& call, const std::stop_token& stop);
    bool AwaitEndOfSpan(MXFifo& fifo, std::int64_t& end, const std::stop_token& stop);
    bool ReadFifo(MXFifo& fifo, std::int64_t end);
    void StoreValue(const MXFifo& fifo, std::int64_t end, const ZelkMxValue& value);
    std::int64_t ScanOfRecord(const MXFifo& fifo, std::int64_t end, int record) const;
    void PlanRecords(double span, double sampleInterval, double time);
    bool Reconnect(const DriverCall& call, const std::stop_token& stop);
    void FillGap(const DriverCall& call, const std::stop_token& stop);
    std::optional<bool> KeepsSetup(const DriverCall& call);
    void FindFifos(const ZelkMxConfig& config, const ZelkMxStatus& status);
    void RetryAfter(double seconds);

    int m_device = 0;
    const MXDeviceConfig* m_settings = nullptr;
    std::vector<MXFifo> m_fifos;                     ///< Those in use.
    std::array<int, ZELK_MX_CHANNELS> m_positions{}; ///< In the scan record, by channel number - 1; -1 for none.

    // Of a poll.
    Activity m_activity = Activity::None;
    Outcome m_outcome = Outcome::None;
    QDeadlineTimer m_deadline; ///< In real time, as it is about threads.
    double m_span = 0;
    double m_advance = 0; ///< From the scan that was delivered last; 0: to the newest.
    bool m_hasFailed = false;
    double m_sampleInterval = 0;
    double m_pollTime = 0;
    DeviceScans m_scans; ///< In the making; projects read those of the device meanwhile.
    std::vector<std::uint8_t> m_emptyValues;
    double m_spacing = 0; ///< Seconds from record to record.

    bool m_mayHaveNewSetup = false;
    bool m_isLost = false;
    bool m_wasInUse = false; ///< By another program.
    double m_nextAttempt = 0;
    bool m_newestOnly = false; ///< What is older has gone into a gap.
    int m_clockErrors = 0;
    double m_lastExchange = 0;
};
