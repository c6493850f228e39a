#pragma once

#include "common/time/calendar.h"
#include "common/time/time_value.h"

#include <QString>

#include <atomic>
#include <mutex>
#include <vector>

enum class TransferStop {
    No,
    Requested,
    Seen
};

/// A remote client that watches the project.
struct ProjectConnectInfo {
    int clientId = 0;
    bool dataPending = false; ///< set after every scan
    bool initialFill = false; ///< the client has yet to receive the history
    bool active = false;
    TransferStop stopRequest = TransferStop::No;
    std::int64_t nextScan = 0; ///< 0 starts at the oldest scan held
    TimeValue lastSentTime = 0;
    int historyGeneration = -1; ///< of the ring that `nextScan` counts in; -1 before the first transfer
    QString dataFile = {};      ///< that the client was told of

    bool operator==(const ProjectConnectInfo&) const = default;
};

/// A project's ties to other instances of the program.
struct RemoteState {
    mutable std::recursive_mutex lock; ///< guards `connections`
    std::vector<ProjectConnectInfo> connections;
    double lastWatchStart = 0;                  ///< on the steady clock; under `lock`
    std::atomic<bool> requestedRemotely{false}; ///< a client asked for the start: open no windows here
    bool hiddenFromStatus = false;              ///< left out of the remote project status

    // Recorded data that are to be sent again, under `lock`. A start of 0 is none.
    TimeRange cloudReupload;
    TimeRange sqlReupload;

    // A remote view.
    int serverConnection = -1; ///< -1 for a local project
    QString serverPath;        ///< of the project file there
    /// By which the server's wall clock leads this computer's, in whole quarters of an hour: it may have another zone.
    std::atomic<double> clockLead{0};
    bool lastOldScanDue = false; ///< the one that follows the end of the history
    bool scriptsAllowed = false;
    bool comesBack = false; ///< closes only until its server has it open again
    std::atomic<bool> runsOnServer{false};
    std::atomic<bool> surveillanceRunning{false}; ///< the server was asked for the scans
};

class CProject;

/// Adds the client's entry, or replaces the one it has. Any thread.
void SetConnectInfo(CProject& project, const ProjectConnectInfo& info);

/// Whether any client watches the project. Any thread.
bool HasConnectedClients(const CProject& project);
