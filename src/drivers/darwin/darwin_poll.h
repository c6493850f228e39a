#pragma once

#include "drivers/darwin/darwin_outputs.h"
#include "drivers/kit/stepped_poll.h"

/// Polls a system. For intervals of a second or less, the system buffers its scans by itself, and hands them out one by
/// one.
class DarwinPoll : public SteppedPoll {
public:
    /// What the system buffers at most; with more, some were lost.
    static constexpr int MostScans = 60;

    DarwinPoll();

    /// Waits. The device is selected.
    bool SetUp(const DriverCall& call);
    /// `Step`, and what a driver has to do around it.
    DeviceStatus Poll(const DriverCall& call);
    /// The system may have forgotten its settings with the old connection.
    void NoteNewConnection() { RequestRecovery(); }

    DarwinOutputWriter outputs;

protected:
    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

private:
    enum class Ask {
        Transfer, ///< Which data the next requests are for.
        Trigger,
        Measured,
        Math,
        BufferedCount,
        BufferedScan,
        SameScanAgain
    };

    /// The scans of the system that one buffered scan stands for; 0: it does not buffer.
    int BufferStep(const DriverCall& call) const;
    bool StartBuffer(const DriverCall& call, int step);
    void FollowInterval(const DriverCall& call);

    int ReplyLength(const DriverCall& call) const;
    QByteArray Command(const DriverCall& call) const;
    Reply TakeAcceptance(QByteArrayView received, Ask next);
    Reply TakeCount(QByteArrayView received);
    Reply TakeBlock(const DriverCall& call, QByteArrayView received);
    Reply TakeBufferedScan(const DriverCall& call, const QByteArray& block);
    Reply Continue(Ask next);
    bool AddScans(const DriverCall& call, std::span<const QByteArray> blocks, bool buffered);
    void DecodeInto(const DriverCall& call, QByteArrayView block, bool buffered, const TimedRecord& record) const;

    int m_bufferStep = 0;
    int m_wantedStep = 0; ///< For which a poll has set the system up.
    bool m_canBuffer = true;
    Ask m_ask = Ask::Transfer;
    QByteArray m_command;
    QByteArray m_measured; ///< Until the math channels have come.
    int m_scansLeft = 0;
    /// What the system has handed out and will not give again, until the poll delivers.
    std::vector<QByteArray> m_scans;
    QByteArray m_lastScan;
};
