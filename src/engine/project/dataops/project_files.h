#pragma once

#include "common/time/time_value.h"
#include "engine/project/recording/reading/block_span.h"

#include <QStringList>

// What the operations on recorded data need to know and do about a project's files. Any thread.

class BlockReader;
class CProject;

/// The name that a file of the project `from` has in the project `to`.
QString CounterpartOf(const QString& file, const QString& from, const QString& to);

/// Whether making a project at `target` would delete or overwrite a file of the project at `source`.
bool WouldReplaceFilesOf(const QString& target, const QString& source);

/// Also where a link leads to one of them.
bool IsSameFile(const QString& first, const QString& second);

bool HasExtension(const QString& path, const QStringList& extensions);

/// The automatic files as last listed, oldest first; without them, the data file.
QStringList ListDataFiles(const CProject& project);

/// `FindSpans` in the whole file, or in a part of it, which takes long for a large one. Hold no lock.
BlockSpans FindAllSpans(BlockReader& reader, TimeValue from, TimeValue until, BlockSpan within = {});

/// Waits until all scans so far are on the disk, also those that a running measurement still collects.
void BringToDisk(CProject& project, double longestWaitSeconds = 5);
/// Gives the project's queued scans a few seconds to reach the disk.
bool WaitForQueuedData(const CProject& project);
/// That, and no other process records the project or has done so with other channels.
bool MayEditData(const CProject& project);

/// Keeps the project's queued writes back while its data files are edited. May be nested, and overlap on several
/// threads.
class DataMaintenance {
public:
    explicit DataMaintenance(CProject& project);
    ~DataMaintenance();
    DataMaintenance(const DataMaintenance&) = delete;
    DataMaintenance& operator=(const DataMaintenance&) = delete;

private:
    CProject& m_project;
};

/// The progress bar in the status bar, shown while the object lives. GUI thread.
class PercentProgress {
public:
    PercentProgress();
    ~PercentProgress();
    PercentProgress(const PercentProgress&) = delete;
    PercentProgress& operator=(const PercentProgress&) = delete;

    void Set(double done, double total);

private:
    int m_percent = 0;
};
