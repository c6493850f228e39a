#pragma once

#include "drivers/kit/stepped_poll.h"

#include <stop_token>

/// Polls a standard recorder for its present values.
class YRecorderPoll : public SteppedPoll {
public:
    YRecorderPoll();

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;
    void Transmit(const DriverCall& call, QByteArrayView bytes, int longestReply) override;

private:
    QByteArray m_request;
    int m_replyLength = 0;
};

/// A `ClockSetter`.
bool SetYRecorderClock(const DriverCall& call, bool query, const std::stop_token& stop);
