#pragma once

#include "drivers/kit/driver.h"
#include "engine/devices/table/scan_record.h"

/// The poll of an instrument that answers requests, in steps that never wait: it takes the port, sends the scan's
/// requests one after another, collects each reply, repeats a failed scan with the device's retries, and reconnects
/// when they are used up. A driver derives the protocol from it and keeps it as the device's `driverRuntime`.
/// Measurement thread.
class SteppedPoll : public DriverData {
public:
    /// The answer to `DEV_CMD_GET_DATA`: `DEV_STATUS_BUSY` until it is `DEV_STATUS_DONE` or `DEV_STATUS_ERROR`.
    DeviceStatus Step(const DriverCall& call);

protected:
    struct Request {
        QByteArrayView bytes; ///< Sent at once, so they may lie in a buffer that the next request uses again.
        int longestReply = 0;
    };

    enum class Reply {
        Incomplete, ///< More has to come.
        Invalid,    ///< Its checksum is wrong.
        Misfit,     ///< It is not the answer to the request.
        Taken,      ///< A further request follows.
        TakenLast,
    };

    /// The requests of a scan are numbered from 0.
    virtual Request MakeRequest(const DriverCall& call, int number) = 0;
    /// Judges all that has arrived for a request, and stores its values when it is complete.
    virtual Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) = 0;
    /// Seconds between a reply and the next request, and before a retry.
    virtual double Pause(const DriverCall&) { return 0; }
    /// The connection works again and the device is selected; the scan follows.
    virtual void Reconnected(const DriverCall&) {}
    /// The time-out has passed with the beginning of a reply.
    virtual void ReplyBrokeOff(const DriverCall&, QByteArrayView /*received*/) {}

private:
    /// The values of `pollStep`.
    enum class Phase {
        Start = 0,
        Send,
        Await,
        Finished,
        PauseBetweenRequests,
        PauseBeforeRetry
    };

    DeviceStatus StartScan(const DriverCall& call);
    DeviceStatus SendRequest(const DriverCall& call);
    DeviceStatus AwaitReply(const DriverCall& call);
    DeviceStatus FailAttempt(const DriverCall& call, PollError error);
    DeviceStatus Enter(const DriverCall& call, Phase phase);
    DeviceStatus Finish(const DriverCall& call, DeviceStatus status);
    double SecondsInPhase() const;

    int m_request = 0;
    double m_phaseStart = 0;
};
