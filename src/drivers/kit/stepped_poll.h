#pragma once

#include "drivers/kit/driver.h"
#include "drivers/kit/late_reply_guard.h"
#include "drivers/kit/setup_watch.h"
#include "engine/devices/table/scan_record.h"

#include <stop_token>

/// How the polls of an instrument differ from the plain one.
struct PollRules {
    /// The time-out counts from the last bytes that arrived, not from the request.
    bool timeoutRestarts = false;
    /// The retries are the device's `errorMode`, not its `retries`.
    bool secondRetryLimit = false;
    /// A reply names its request, so that `TakeReply` can tell a late one and the line need not fall quiet first.
    bool numberedReplies = false;
    /// A reply does not tell which device on the line it comes from.
    bool anonymousReplies = false;
    /// The instrument takes one request for each connection. The driver opens nothing for the measurement.
    bool connectionPerRequest = false;
    /// A new connection begins with a setup, so a retry after a time-out keeps the one that there is.
    bool setsUpConnection = false;
    /// Set: `Recover` precedes the first scan after a failed one, at most once in so many seconds. Not with a
    /// connection for each request.
    std::optional<double> recoveryPause = {};
    /// `Recover` finds out whether the instrument was set up anew. So it also follows a suspension of the device,
    /// during which somebody may have done that.
    bool recoveryChecksSetup = false;
    /// `AskForSetup` finds out the same between two scans.
    bool asksForSetup = false;
};

/// The poll of an instrument that answers requests, in steps that never wait: it takes the port, sends the scan's
/// requests one after another, collects each reply, repeats a failed scan with the device's retries, and reconnects
/// when they are used up. A reply that comes too late is never taken for the next. A driver derives the protocol from
/// it and keeps it as the device's `driverRuntime`. Measurement thread.
class SteppedPoll : public DriverData {
public:
    explicit SteppedPoll(const PollRules& rules = {})
        : m_rules(rules), m_lateReplies(rules.anonymousReplies ? ReplySender::Unknown : ReplySender::Named)
    {
    }

    /// The answer to `DEV_CMD_GET_DATA`: `DEV_STATUS_BUSY` until it is `DEV_STATUS_DONE` or `DEV_STATUS_ERROR`, or
    /// `DEV_STATUS_PENDING` when there are no new data, as during a long job (device_jobs.h).
    DeviceStatus Step(const DriverCall& call);

protected:
    struct Request {
        /// They may lie in a buffer that the next request uses again. None: it only listens.
        QByteArrayView bytes;
        /// 0: no reply comes, and the next request follows. The last request of a scan has one.
        int longestReply = 0;
        /// Added to the time-out: the time that the instrument takes for its scan.
        double extraSeconds = 0;
        /// A text with the markers of `StringToDevice`. Their waits and pauses become steps.
        bool hasMarkers = false;
        /// The scan goes on without its answer: after the time-out `TakeReply` gets no bytes and only says what
        /// follows.
        bool canGoUnanswered = false;
    };

    enum class Reply {
        Incomplete, ///< More has to come.
        Invalid,    ///< Its checksum is wrong, or the instrument refuses.
        Misfit,     ///< It is not the answer to the request.
        Taken,      ///< A further request follows.
        TakenLast,
        NothingNew, ///< The instrument has no new scan. That ends the poll and is no failure.
    };

    /// The requests of a scan are numbered from 0, also in a retry.
    virtual Request MakeRequest(const DriverCall& call, int number) = 0;
    /// Judges what has arrived for a request, which may be any beginning of the reply, and stores its values when it is
    /// complete: in `record`, which gets the program's time, or in records from `AddRecord`. A channel that it leaves
    /// out has no value.
    virtual Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) = 0;
    /// Seconds between a reply and the next request, and before a retry.
    virtual double Pause(const DriverCall&) { return 0; }
    /// The connection works again and the device is selected; the scan follows.
    virtual void Reconnected(const DriverCall&) {}
    /// The time-out has passed with the beginning of a reply.
    virtual void ReplyBrokeOff(const DriverCall&, QByteArrayView /*received*/) {}
    /// The poll ends with an error, for whatever reason.
    virtual void ScanFailed(const DriverCall&) {}
    /// The poll has delivered. Here a driver queues the gap behind a failure, or starts a job.
    virtual void ScanDone(const DriverCall&) {}
    /// Sets the instrument up again, and may fetch what was missed. It runs as a job (device_jobs.h), so it may wait;
    /// no other hook is called meanwhile. See `PollRules::recoveryPause`.
    virtual bool Recover(const DriverCall&, std::stop_token) { return true; }
    /// With `PollRules::asksForSetup`: see `SetupWatch::Question`. No other hook is called meanwhile.
    virtual SetupAnswer AskForSetup(const DriverCall&, int /*question*/) { return SetupAnswer::None; }

    struct TimedRecord {
        ScanRecord values;
        std::span<std::uint16_t> alarmWords; ///< Empty unless `OpenWithScanRecords` made room for them.
    };
    /// For `TakeReply`: the next record of this poll, the oldest first, with the instrument's own time. Nothing when
    /// the device has no room for more.
    std::optional<TimedRecord> AddRecord(const DriverCall& call, double time);
    /// Has `Recover` run before the next scan, though none failed.
    void RequestRecovery() { m_recoveryDue = true; }
    /// The program's time at the last poll that delivered, where a gap begins; 0 before the first.
    double LastDeliveryTime() const { return m_lastDeliveryTime; }
    /// Whether a poll has failed since then. `ScanDone` still sees it.
    bool HasMissedScans() const { return m_missedScans; }

    // The link: the device's port. A driver with a transport of its own, such as `Vxi11Client`, replaces all four and
    // serves `DEV_CMD_OPEN`, `DEV_CMD_CLOSE` and `DEV_CMD_RECONNECT`.
    /// Sends the bytes and starts collecting up to `longestReply` bytes.
    virtual void Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply);
    /// What has been collected since.
    virtual QByteArrayView Collected(const DriverCall& call);
    /// Ends the collecting, drops what has arrived and returns the number of bytes.
    virtual int DiscardInput(const DriverCall& call);
    virtual bool IsLinkUp(const DriverCall& call);

private:
    /// The values of `pollStep`.
    enum class Phase {
        Start = 0,
        Connect,
        Await,
        Finished,
        PauseBetweenRequests,
        PauseBeforeRetry,
        AwaitMarkerReply,
        PauseAtMarker,
        CheckForLateReply,
        Settle,
        AwaitJob,
        SettleAndProceed,
    };

    DeviceStatus StartScan(const DriverCall& call);
    bool HasLinkEnded(const DriverCall& call);
    DeviceStatus TakePort(const DriverCall& call);
    DeviceStatus StartRecovery(const DriverCall& call);
    DeviceStatus AwaitJob(const DriverCall& call);
    SetupWatch::Question SetupQuestion();
    DeviceStatus NextRequest(const DriverCall& call);
    DeviceStatus Connect(const DriverCall& call);
    DeviceStatus SendRequest(const DriverCall& call);
    DeviceStatus SendNextPart(const DriverCall& call);
    DeviceStatus SendAndAwait(const DriverCall& call, QByteArrayView bytes);
    DeviceStatus AwaitMarkerReply(const DriverCall& call);
    DeviceStatus AwaitReply(const DriverCall& call);
    Reply TakeReplyAside(const DriverCall& call, QByteArrayView received);
    void BeginRecords(const DriverCall& call);
    void SwapRecords(DeviceScans& scans);
    DeviceStatus CheckTimeOut(const DriverCall& call, QByteArrayView received);
    DeviceStatus SettleAndProceed(const DriverCall& call);
    DeviceStatus CheckForLateReply(const DriverCall& call);
    DeviceStatus Proceed(const DriverCall& call);
    DeviceStatus Deliver(const DriverCall& call);
    DeviceStatus FailAttempt(const DriverCall& call, PollError error);
    DeviceStatus Settle(const DriverCall& call);
    DeviceStatus Enter(const DriverCall& call, Phase phase);
    DeviceStatus Finish(const DriverCall& call, DeviceStatus status);
    double SecondsInPhase() const;

    const PollRules m_rules;
    LateReplyGuard m_lateReplies;
    SetupWatch m_setupWatch;
    bool m_asksSeveral = false; ///< In a scan, so that a late reply could pass for the answer to another question.

    int m_number = 0;
    Request m_request;
    double m_requestTime = 0;
    double m_longestExchange = 0; ///< Of the scan, in seconds.
    QByteArrayView m_unsent;      ///< Of a text with markers.
    double m_markerPause = 0;
    qsizetype m_bytesSeen = 0;
    Reply m_reply = Reply::Incomplete;
    int m_surplus = 0; ///< Bytes that came behind the reply.
    PollError m_error = PollError::NoReply;
    int m_records = 0; ///< Added in this attempt.
    /// The scan in the making. Projects read the records of a device that runs by itself at any time, so these stand
    /// in for them only during `TakeReply`, and replace them when the scan is complete.
    std::vector<std::uint8_t> m_newValues;
    std::vector<std::uint16_t> m_newAlarmWords;
    double m_phaseStart = 0;

    std::optional<double> m_redialStart; ///< Of a connection that the instrument has ended.
    bool m_recoveryDue = false;
    bool m_recovering = false;
    std::optional<double> m_lastRecoveryStart;
    std::optional<double> m_jobSeenSince;
    double m_lastDeliveryTime = 0;
    bool m_missedScans = false;
};
