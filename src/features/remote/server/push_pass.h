#pragma once

#include "common/numbers/bit_buffer.h"
#include "engine/hooks/remote_messages.h"
#include "engine/project/scan/history_buffers.h"
#include "features/remote/wire/remote_frame.h"
#include "features/remote/wire/remote_records.h"

#include <deque>
#include <limits>
#include <map>

class ZServConnectionInfo;
struct ProjectConnectInfo;

struct PushedFrame {
    RemoteFrameHeader header;
    QByteArray payload;
};
using PushedFrames = std::deque<PushedFrame>;

/// Gathers what one client needs in order to mirror the projects that it watches, the alarm list and the digital
/// outputs. It copies under the locks and sends nothing, so a slow client holds nobody up. That client's thread.
class PushPass {
public:
    explicit PushPass(ZServConnectionInfo& client) : m_client(client) {}

    PushedFrames Run();

private:
    struct ProjectState;

    void ServeProject(CProject& project, int frameBudget);
    /// Fills `m_scans`, and moves the watcher to the first of them.
    ProjectState CopyState(const CProject& project, ProjectConnectInfo& watcher);
    void AddScans(const ProjectState& state, ProjectConnectInfo& watcher, int frameBudget);
    void AddStates(const ProjectState& state);
    /// The channels whose levels have changed since they were sent; now and then, and for a new watch, all.
    std::vector<ZServAlarmInfo> TakeOutdatedLevels(const ProjectState& state);
    void AddScanFrame(const QUuid& guid, int first, int count, std::int64_t firstNumber);
    void AddAlarmList();
    void AddOutputs();
    RemoteFrameHeader& Add(ZClientMessage message, const QUuid& guid = {}, const QByteArray& payload = {});

    struct SentLevels {
        std::vector<ZServAlarmInfo> levels;
        double time = std::numeric_limits<double>::lowest(); ///< when all were sent, in precise seconds
    };

    ZServConnectionInfo& m_client;
    PushedFrames m_frames;
    std::map<QUuid, SentLevels> m_sentLevels; ///< by project
    HistoryScans m_scans;
    qsizetype m_bytesSinceAck = 0;
    int m_emptyAlarmSends = 0;
    double m_lastAlarmSendTime = std::numeric_limits<double>::lowest();
    double m_lastOutputSendTime = std::numeric_limits<double>::lowest();
    BitBuffer m_lastOutputStates;
};
