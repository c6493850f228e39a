#pragma once

#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/kit/recorder/recorder_scans.h"

/// Polls a logger for its present values.
class XLPoll : public RecorderPoll {
public:
    XLPoll();

    /// Waits. Also sets the order of the bytes. False when the logger does not answer.
    bool XLReadScanInterval(int index);

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

private:
    QByteArray m_command;
    double m_scanInterval = 0;
};

/// The `ClockSetter` of the loggers. One that records keeps its time.
bool XLSetClock(const DriverCall& call, bool query, const std::stop_token& stop);
