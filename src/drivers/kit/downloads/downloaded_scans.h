#pragma once

// What becomes of scans from a device's memory: gap data for the running projects, or a project of their own.

#include "common/busy.h"
#include "drivers/kit/driver_call.h"
#include "engine/project/import/imported_project.h"

/// The interval at which a device has recorded: the longest step between two readings that the next step confirms. One
/// by itself is a hole in its memory or the change to summer time, over which no reading may stand for others.
class RecordingInterval {
public:
    explicit RecordingInterval(double least) : m_least(least) {}

    /// The oldest first.
    void AddReading(TimeValue time);
    double Seconds() const;

private:
    double m_least;
    double m_confirmed = 0;
    std::optional<TimeValue> m_lastTime;
    std::optional<double> m_lastStep;
};

/// Collects the scans of a gap. Any one thread but the measurement thread.
class GapScans {
public:
    /// The names of the device's inputs, in the order of the cells.
    explicit GapScans(QStringList channelNames) : m_channelNames(std::move(channelNames)) {}

    /// The oldest first. False, and nothing is added, unless there is a cell for each name.
    bool AddScan(TimeValue time, ImportCells cells);
    int Count() const { return m_count; }
    /// Hands them to every running project of the device. Without an interval it is that of the scans, and at
    /// least a second. True also when there are none; false when they could not be written.
    bool Deliver(int deviceIndex, std::optional<double> scanInterval = {}, const QString& setupText = {}) const;

private:
    QStringList m_channelNames;
    QByteArray m_blocks;
    int m_count = 0;
    RecordingInterval m_interval{1};
};

struct DownloadRequest {
    QString projectPath;
    TimeRange range;
    bool quiet = false; ///< A remote client asked: nothing is shown.
};

/// The progress of a download. A quiet one shows none, but lets the program answer its clients meanwhile.
class DownloadWindow {
public:
    DownloadWindow(const PromptText& caption, double total, bool quiet);

    /// False once the user has cancelled, or for a quiet one the program is to end.
    bool Update(double done);

private:
    std::optional<BusyWindow> m_window;
    double m_lastPump = 0;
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
