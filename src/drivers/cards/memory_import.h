#pragma once

// Making a project of the readings that an instrument has taken on its own. GUI thread.

#include "drivers/kit/downloads/downloaded_scans.h"

/// Asks for the base project and for the path of the new one, unless a remote client has named that. Nothing when the
/// user cancels.
struct MemoryImportTarget {
    QString baseProjectPath;
    QString projectPath;
};
std::optional<MemoryImportTarget> AskMemoryImportTarget(const DriverCall& call);

/// With the fraction of the second. Nothing for a time that no clock shows.
std::optional<TimeValue> MakeImportedTime(TimeFields fields, double seconds);

/// An imported reading; one that stands for an overflow is an error.
ScanChannelInfo MakeImportedValue(double value);

/// The project in the making. Its scan interval is that between the first two scans.
class MemoryImport {
public:
    MemoryImport(const DriverCall& call, MemoryImportTarget target);

    /// `progressTotal` is what `AddScan` counts up to: the scans.
    bool Begin(const std::vector<DeviceChannelInfo>& channels, double progressTotal);
    /// False once the user has cancelled, or when the data cannot be written.
    bool AddScan(TimeValue time, ImportCells cells);
    bool IsCancelled() const { return m_isCancelled; }
    /// Stores the project, and leaves its path in the block. False when there are no scans, or when it cannot be
    /// stored.
    bool Finish();

private:
    const DriverCall& m_call;
    const MemoryImportTarget m_target;
    DownloadedProject m_project;
    std::optional<double> m_interval;
    bool m_isCancelled = false;
};
