#pragma once

#include "drivers/dx/dx_outputs.h"
#include "drivers/kit/downloads/downloaded_scans.h"
#include "drivers/kit/recorder/recorder_scans.h"

/// Polls a recorder for its newest scans, and fetches those that were missed once its connection is back.
class DXPoll : public RecorderPoll {
public:
    static constexpr int MostScans = 20;

    DXPoll();

    /// Waits. Also sets the interval at which the recorder hands out scans. False when it does not answer.
    bool DXReadScanInterval(int index);

    DXOutputWriter outputs;

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

private:
    // False when the recorder has fallen silent.
    bool FillGap(const DriverCall& call, const std::stop_token& stop);
    /// The range is in seconds of UTC.
    bool FetchScans(const DriverCall& call, TimeRange missed, GapScans& gap) const;

    const double m_start;
    double m_lastScan;                ///< On the clock that nobody sets.
    std::optional<double> m_filledAt; ///< Up to when the last recovery has filled the gap, on the same clock.
    int m_failedFills = 0;            ///< In a row.
    QByteArray m_command;
    qsizetype m_longestReply = 0;
    double m_scanInterval = 0;
};
