#pragma once

#include "drivers/kit/recorder/recorder_clock.h"
#include "drivers/kit/recorder/recorder_scans.h"

/// Polls a recorder for its present scan, or for all that it took since the last poll.
class URPoll : public RecorderPoll {
public:
    static constexpr int MostScans = 20;

    URPoll();

    /// Waits. Sets the order of the bytes, and the interval at which the recorder hands out scans to the shortest that
    /// it takes. False when it does not answer.
    bool UR10000InitScanRate(const DriverCall& call);

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

private:
    QByteArray m_command;
    int m_scans = 1;
    double m_scanInterval = 0;
};

/// The `ClockSetter` of the recorders.
bool UR10000SetClock(const DriverCall& call, bool query, const std::stop_token& stop);
