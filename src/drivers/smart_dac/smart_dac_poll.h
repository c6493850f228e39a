#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/smart_dac/smart_dac_settings.h"

/// Polls the newest scans. After an interruption it fetches what the recorder has kept meanwhile, before it goes on.
class SmartDacPoll : public SteppedPoll {
public:
    /// The most scans of one poll.
    static constexpr int MostScans = 100;

    struct Moment {
        double time = 0;  ///< The program's.
        double ticks = 0; ///< Of the clock that never steps.
    };

    explicit SmartDacPoll(const SmartDacDeviceInfo& settings);

private:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

    Reply TakeScans(const DriverCall& call, QByteArrayView received);
    /// Where in the recorder's memory the missed scans begin.
    bool FindGap(const DriverCall& call);
    /// Hands the scans from there on to the running projects.
    bool FillGap(const DriverCall& call, const std::stop_token& stop);

    const SmartDacBackupMode m_backupMode;
    const bool m_setsClock;
    Moment m_lastScan; ///< Or the start.
    int m_scans = 1;   ///< Requested.
    QByteArray m_request;
    int m_failedFills = 0;
    std::optional<std::int64_t> m_fillPosition;
};
