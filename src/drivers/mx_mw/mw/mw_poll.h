#pragma once

#include "drivers/kit/stepped_poll.h"
#include "drivers/mx_mw/mw/mw_block.h"

#include <atomic>

/// Polls the latest values, or the records that the unit has stored since the last poll: at a fast rate always, and
/// else when a project is behind. After an interruption it sets the unit up again and fetches what was missed.
class MWPoll : public SteppedPoll {
public:
    explicit MWPoll(const DriverCall& call);

    const MWScanGroups& Groups() const { return m_groups; }
    /// A fast unit whose only group gives every record once.
    bool IsTimedByUnit() const { return m_isFast && m_groups.groups.size() == 1; }

    /// The answer to `DEV_CMD_KEEP_ALIVE`: the unit closes a connection that rests for long.
    void KeepAlive(const DriverCall& call);

private:
    /// Of one group.
    struct Position {
        MWRecordRange held;        ///< By the unit, as last asked.
        std::int64_t lastRead = 0; ///< 0: none yet.
        std::int64_t first = 0;    ///< Of those that are requested.
        int count = 0;
    };
    enum class Stage {
        Ranges,
        Latest,
        Records
    };

    Request MakeRequest(const DriverCall& call, int number) override;
    Reply TakeReply(const DriverCall& call, int number, QByteArrayView received, ScanRecord record) override;
    double Pause(const DriverCall& call) override;
    void ScanDone(const DriverCall& call) override;
    bool Recover(const DriverCall& call, std::stop_token stop) override;
    SetupAnswer AskForSetup(const DriverCall& call, int question) override;

    void BeginScan(const DeviceInterfaceData& device);
    Reply TakeRange(QByteArrayView received);
    Reply AwaitRecords();
    void ChooseRecords();
    Reply TakeLatest(const DriverCall& call, QByteArrayView received);
    Reply TakeRecords(const DriverCall& call, QByteArrayView received);
    bool AddRecords(const DriverCall& call, MWBlockReader& reader);
    bool AddSlowRecords(const DriverCall& call, MWBlockReader& reader);
    bool FetchMissed(const DriverCall& call, std::size_t group, const std::stop_token& stop,
                     const std::function<bool(MWBlockReader&)>& take);
    bool FillGap(const DriverCall& call, const std::stop_token& stop);

    MWScanGroups m_groups;
    const bool m_isFast;
    std::vector<Position> m_positions;
    Stage m_stage = Stage::Ranges;
    std::size_t m_group = 0;
    double m_span = 0; ///< Seconds that the poll is to cover; 0: only the latest values.
    double m_begin = 0;
    bool m_waitsForRecords = false;
    int m_scans = 0; ///< Added by the first group.
    QByteArray m_request;
    qsizetype m_longestReply = 0;
    MWSlowRecords m_slowRecords;

    bool m_wasRestarted = false;
    int m_failedFills = 0;
    double m_lastScan = 0;            ///< On the clock that nobody sets.
    std::optional<double> m_filledAt; ///< By the last recovery, on the same clock.
    double m_lastAccess = 0;
    std::atomic<bool> m_isSilent = false; ///< It left a keep-alive unanswered.
};
