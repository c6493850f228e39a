#pragma once

// What becomes of scans from a device's memory: gap data for the running projects, or a project of their own.

#include "drivers/kit/driver_call.h"
#include "engine/project/import/imported_project.h"

/// Collects the scans of a gap. Any one thread but the measurement thread.
class GapScans {
public:
    /// The names of the device's inputs, in the order of the cells.
    explicit GapScans(QStringList channelNames) : m_channelNames(std::move(channelNames)) {}

    /// The oldest first. False, and nothing is added, unless there is a cell for each name.
    bool AddScan(TimeValue time, ImportCells cells);
    int Count() const { return m_count; }
    /// Hands them to every running project of the device. Without an interval it is the longest step between two
    /// scans, and at least a second. True also when there are none; false when they could not be written.
    bool Deliver(int deviceIndex, std::optional<double> scanInterval = {}, const QString& setupText = {}) const;

private:
    QStringList m_channelNames;
    QByteArray m_blocks;
    int m_count = 0;
    TimeValue m_lastTime = 0;
    double m_longestStep = 1;
};

struct DownloadRequest {
    QString projectPath;
    TimeRange range;
    bool quiet = false; ///< A remote client asked: nothing is shown.
};

/// For `DEV_CMD_DOWNLOAD`: the three lines of the block's text, or else the user's answers; nothing when cancelled.
std::optional<DownloadRequest> AskDownloadRequest(const DriverCall& call);

/// The project of a download: `Begin`, `AddScan` for each scan, then `FinishDownload`. A project that has the path
/// already stays as it is until then.
class DownloadedProject : public ImportedProject {
public:
    explicit DownloadedProject(const QString& path, ImportOptions options = {});

    /// Stores it and returns its path in the block, whose sender opens it and writes the audit trail. Without an
    /// interval the project keeps its own. `DEV_STATUS_ERROR` when it cannot be stored.
    DeviceStatus FinishDownload(const DriverCall& call, std::optional<double> scanInterval,
                                const QString& serialNumber = {}, const QString& baseProjectPath = {});
};
